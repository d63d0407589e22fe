import { createHash } from 'node:crypto';
import { afterAll, beforeAll, describe, expect, test } from 'vitest';
import { signIn } from './client.js';
import { startStandIn, type StandIn } from './stand-in.js';

let desktop: StandIn;
let v4: StandIn;
beforeAll(async () => {
  desktop = await startStandIn({ kind: 'desktop' });
  v4 = await startStandIn({ kind: 'v4' });
});
afterAll(() => Promise.all([desktop.close(), v4.close()]));

/**
 * Redirects are not followed, because the tests read the status, location and cookies of the
 * redirect itself.
 */
const visit = (url: string, init?: RequestInit) => fetch(url, { redirect: 'manual', ...init });
/**
 * Keeps the name=value part of each Set-Cookie line and drops the attributes, which gives a valid
 * Cookie request header. A response that sets no cookie gives an empty string.
 */
const cookiesOf = (response: Response) =>
  response.headers
    .getSetCookie()
    .map(line => line.split(';')[0])
    .join('; ');

describe('sign-in through the browser', () => {
  // PKCE allows no verifier shorter than 43 characters. The challenge below is its SHA-256 hash in
  // base64url.
  const verifier = 'v'.repeat(43);
  const challenge = createHash('sha256').update(verifier).digest('base64url');
  const sound = {
    state: 's1',
    code_challenge: challenge,
    code_challenge_method: 'S256',
    redirect_uri: 'quorvel://auth/callback',
  };
  const start = (changes = {}) => visit(`${desktop.url}/desktop-auth/start?${new URLSearchParams({ ...sound, ...changes })}`);
  // An answer without a location makes `new URL('')` throw, so a start that does not redirect
  // fails the test here.
  const link = async (changes = {}) => new URL((await start(changes)).headers.get('location') ?? '').searchParams;
  const exchange = (code: string, code_verifier: string) =>
    visit(`${desktop.url}/desktop-auth/exchange`, { method: 'POST', body: new URLSearchParams({ code, code_verifier }) });

  test('a code opens a session once, and only together with its verifier', async () => {
    const answer = await link();
    expect(answer.get('state')).toBe('s1');
    const code = answer.get('code') ?? '';
    const opened = await exchange(code, verifier);
    expect([opened.status, opened.headers.get('location')]).toEqual([302, '/']);
    const profile = await visit(`${desktop.url}/settings/api/my-profile`, { headers: { cookie: cookiesOf(opened) } });
    expect(await profile.json()).toMatchObject({ success: true, data: { firstName: 'Ann', lastName: 'Lee', last_name: 'Lee' } });

    // The first code was already used; the second is fresh but comes with a wrong verifier of
    // valid length. So each refusal has a single cause.
    const refused = [await exchange(code, verifier), await exchange((await link()).get('code') ?? '', 'w'.repeat(43))];
    const old = (await link()).get('code') ?? '';
    // Eleven minutes make the unused code too old. The clock goes back afterwards because later
    // tests use the same server.
    desktop.clock({ advance: 11 * 60_000 });
    refused.push(await exchange(old, verifier));
    desktop.clock({ advance: -11 * 60_000 });
    for (const response of refused) expect([response.headers.get('location'), cookiesOf(response)]).toEqual(['/login', '']);
  });

  test('a link to another site is refused, one without a challenge returns with an error', async () => {
    // Status 400 instead of a redirect means that nothing is sent to the foreign address. A
    // missing challenge is reported through the link, together with the state.
    expect((await start({ redirect_uri: 'https://other.test/' })).status).toBe(400);
    expect(Object.fromEntries(await link({ code_challenge: '' }))).toMatchObject({ state: 's1', error: 'invalid_request' });
  });
});

test('the login form accepts any password but an empty one, and then continues', async () => {
  const post = (email: string, password: string) =>
    visit(`${v4.url}/login`, { method: 'POST', body: new URLSearchParams({ email, password }) });
  for (const [email, password] of [
    ['bo.ray@quorvel.test', ''],
    ['nobody@quorvel.test', 'x'],
  ] as const) {
    const again = await post(email, password);
    expect([again.status, await again.text()]).toEqual([200, expect.stringContaining('role="alert"')]);
  }
  // Capitals and a trailing space in the address must not prevent the sign-in.
  const cookie = cookiesOf(await post('Bo.Ray@quorvel.test ', 'x'));
  // The login page sends a caller with a session on to the start page, which proves that the
  // cookie holds one.
  const form = await visit(`${v4.url}/login`, { headers: { cookie } });
  expect([form.status, form.headers.get('location')]).toEqual([302, '/']);
  const page = await visit(`${v4.url}/view/task/v4-task-4`, { headers: { cookie } });
  expect(await page.text()).toContain('/view/task/v4-task-4');
});

test('without a session every call leads to the login page, and a call that one server lacks is not found', async () => {
  const location = async (url: string) => (await visit(url)).headers.get('location');
  for (const path of ['/', '/settings/api/my-profile', '/users/image_thumb/?file=ann-lee.png', '/wiki/docs?x=1']) {
    expect(await location(desktop.url + path)).toBe('/login');
  }
  const [ann, far] = [await signIn(desktop), await signIn(v4)];
  // These calls need a session: without one the answer would be the login page, not 404.
  for (const [client, path] of [
    [far, '/logout'],
    [far, '/agent-board/api/v1/me'],
    [ann, '/scrum/api/nothing'],
    [ann, '/projects/api/projects/switcher/'],
  ] as const) {
    expect(await client.get(path)).toMatchObject({ status: 404, error: 'Not found.' });
  }
  // The same headers are sent again after the logout, so the session must have ended on the
  // server, not just in the client.
  await visit(`${desktop.url}/logout`, { headers: ann.headers });
  expect((await visit(`${desktop.url}/`, { headers: ann.headers })).headers.get('location')).toBe('/login');
});

test('a write needs the decoded value of the CSRF cookie, unless the caller has no such cookie', async () => {
  const { headers } = await signIn(desktop);
  const [session = '', csrf = ''] = (headers['cookie'] ?? '').split('; ');
  // Without an escaped character the encoded and decoded values would be equal, and the refusal of
  // the encoded one below would prove nothing.
  expect(csrf).toContain('%');
  const write = async (cookie: string, token?: string) => {
    const sent = { cookie, 'content-type': 'application/json', ...(token && { 'x-csrf-token': token }) };
    const body = JSON.stringify({ name: 'desk (Quorvel Desktop)' });
    return (await visit(`${desktop.url}/agent-board/api/device-tokens`, { method: 'POST', headers: sent, body })).status;
  };
  expect(await write(`${session}; ${csrf}`, headers['x-csrf-token'])).toBe(200);
  expect(await write(`${session}; ${csrf}`, csrf.slice('csrfToken='.length))).toBe(403);
  expect(await write(`${session}; ${csrf}`)).toBe(403);
  // With the session cookie alone there is no CSRF value to compare, so the write passes without a
  // token.
  expect(await write(session)).toBe(200);
});

test('a device token works for its person until it is revoked', async () => {
  const ann = await signIn(desktop);
  const { data } = await ann.post<{ token: string }>('/agent-board/api/device-tokens', { name: 'desk (Quorvel Desktop)' });
  const me = async (token: string) =>
    (await visit(`${desktop.url}/agent-board/api/v1/me`, { headers: { authorization: `Bearer ${token}` } })).status;
  expect([await me(data.token), await me('other')]).toEqual([200, 401]);
  desktop.revokeTokens();
  expect(await me(data.token)).toBe(401);
});
