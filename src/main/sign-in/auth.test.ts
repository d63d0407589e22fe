import { createHash } from 'node:crypto';
import { beforeEach, expect, test } from 'vitest';
import { AUTH_PENDING_TTL_MS, createAuth, findDeepLink } from './auth.js';

const server = 'https://a.example';
let now = 0;
let opened: URL[] = [];
let browser = true;
let auth: ReturnType<typeof createAuth>;
beforeEach(() => {
  opened = [];
  browser = true;
  auth = createAuth(
    async url => {
      opened.push(new URL(url));
      return browser;
    },
    () => now,
  );
  void auth.beginSignIn(server);
});
const state = () => opened.at(-1)!.searchParams.get('state')!;
const callback = (answer: Record<string, string>) => `quorvel://auth/callback?${new URLSearchParams(answer).toString()}`;

test('the browser gets the digest, and the code is redeemed with the verifier, once', () => {
  const asked = opened[0]!;
  expect(asked.origin + asked.pathname).toBe('https://a.example/desktop-auth/start');
  expect([...asked.searchParams.keys()]).toEqual(['state', 'code_challenge', 'code_challenge_method', 'redirect_uri']);
  const link = callback({ state: state(), code: 'c1' });
  const grant = auth.consumeCallback(link);
  if (!grant?.ok) throw new Error('refused');
  expect(grant).toMatchObject({ code: 'c1', serverOrigin: server });
  expect(grant.verifier).toMatch(/^[\w-]{43,128}$/);
  expect(createHash('sha256').update(grant.verifier).digest('base64url')).toBe(asked.searchParams.get('code_challenge'));
  expect(auth.consumeCallback(link)).toEqual({ ok: false, error: 'This sign-in link has expired. Please sign in again.' });
});

test.each([
  ['another state', () => ({ state: 'x', code: 'c' }), 'This sign-in link does not match the current sign-in. Please try again.'],
  ['no state', () => ({ code: 'c' }), 'This sign-in link does not match the current sign-in. Please try again.'],
  ['an error without words', () => ({ state: state(), error: 'denied' }), 'Sign-in was cancelled.'],
  ['an error', () => ({ state: state(), error: 'denied', error_description: 'No seat left.' }), 'No seat left.'],
  ['no code', () => ({ state: state() }), 'The server did not return a sign-in code.'],
])('%s ends the attempt', (_, answer, error) => {
  expect(auth.consumeCallback(callback(answer()))).toEqual({ ok: false, error });
  expect(auth.isPending()).toBe(false);
});

test('an attempt ends by a time limit, by Cancel or by a newer one; other links do not affect it', () => {
  expect(auth.consumeCallback('quorvel://agent/start?task=A-1')).toBeUndefined();
  expect(auth.consumeCallback('quorvel://auth/callback/x')).toBeUndefined();
  const first = state();
  void auth.beginSignIn(server);
  expect(auth.consumeCallback(`quorvel://auth/callback/?state=${first}&code=c`)).toMatchObject({ ok: false });
  void auth.beginSignIn(server);
  now += AUTH_PENDING_TTL_MS + 1;
  expect(auth.isPending()).toBe(false);
  expect(auth.consumeCallback(callback({ state: state(), code: 'c' }))).toMatchObject({ ok: false });
});

test('no attempt waits when there is no browser', async () => {
  browser = false;
  await expect(auth.beginSignIn(server)).rejects.toThrow('Your browser could not be opened.');
  expect(auth.isPending()).toBe(false);
});

test('a link among the arguments is found in upper and lower case', () => {
  expect(findDeepLink(['--x', 'QUORVEL://auth/callback', 'quorvel://b'])).toBe('QUORVEL://auth/callback');
  expect(findDeepLink(['https://a.example/?quorvel://'])).toBeUndefined();
});
