/*
 * Signs a person in for a browser session, by form or by code, and serves the bare pages that need
 * one. In the code flow, start binds a code to the sender's challenge and sends it to the
 * callback, then exchange trades code and verifier for a session. The form flow reaches
 * sessions.start directly. The people come from world, while codes and sessions are held by the
 * shared sessions object.
 */
import { Refusal } from '../core/refusal.js';
import { html, redirect } from '../core/reply.js';
import { get, post, type Family, type Visit } from '../core/route.js';
import { loginPage, webPage } from './pages.js';

const CALLBACK = 'quorvel://auth/callback';

/** The browser sign-in of the desktop app: a one-time code that only works together with its verifier. */
export const browserSignIn: Family = {
  answers: 'data',
  on: 'desktop',
  caller: 'anyone',
  routes: [get('/desktop-auth/start', start), post('/desktop-auth/exchange', exchange), get('/logout', logout)],
};

function start({ query, world, sessions }: Visit) {
  const state = query.text('state');
  // This refusal is a plain 400 and no redirect, because without the right callback and a state
  // there is nowhere to report to. Later errors go through back, which repeats the state.
  if (query.text('redirect_uri') !== CALLBACK || !state) throw new Refusal(400, 'This sign-in link is not valid.');
  const back = (fields: Record<string, string>) => redirect(`${CALLBACK}?${new URLSearchParams({ state, ...fields })}`);
  const challenge = query.text('code_challenge');
  // An S256 challenge is a SHA-256 hash of 32 bytes in unpadded base64url, which is 43 characters.
  if (query.text('code_challenge_method') !== 'S256' || !/^[\w-]{43}$/.test(challenge)) {
    return back({ error: 'invalid_request', error_description: 'The code challenge is missing.' });
  }
  // The first person is signed in without being asked.
  const [person] = world.people;
  return back({ code: sessions.addCode(person?.id ?? 0, challenge) });
}

function exchange({ body, sessions }: Visit) {
  const person = sessions.takeCode(body.text('code'), body.text('code_verifier'));
  return person === null ? redirect('/login') : redirect('/', sessions.start(person));
}

function logout({ sessions, request }: Visit) {
  sessions.end(request.headers);
  return redirect('/login');
}

export const loginForm: Family = {
  answers: 'data',
  caller: 'anyone',
  routes: [get('/login', showForm), post('/login', logIn)],
};

function showForm({ world, sessions, request }: Visit) {
  return sessions.person(request.headers) === null ? html(loginPage(world)) : redirect('/');
}

function logIn({ body, world, sessions }: Visit) {
  // The typed email is lower-cased but the stored one is compared as it is, so a person needs a
  // lower-case email in the world to be found.
  const email = body.text('email').trim().toLowerCase();
  const person = world.people.find(item => item.email === email);
  if (!person || !body.text('password')) return html(loginPage(world, email));
  return redirect('/', sessions.start(person.id));
}

const PAGES = ['/', '/dashboard', '/view/task/:ref', '/test-lab', '/wiki/docs', '/settings', '/settings/my-profile'] as const;

/** Pages that the app opens. Their content does not matter, only that they exist and need a session. */
export const webPages: Family = {
  answers: 'data',
  routes: PAGES.map(path => get(path, ({ request, person }) => html(webPage(request.path, person)))),
};
