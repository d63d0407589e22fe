/*
 * Connects the sign-in page to `qvSignIn`. The state it pushes, or returns from `getState`,
 * `start` and `cancel`, goes through `render`, which stores it in `state` and redraws the page. A
 * rejected call goes to `showFailure` instead and leaves `state` as it was. Until the first
 * `render` there is no state, so the handlers must cope without one.
 */
import { sentenceOf } from '../contract/channel.js';
import type { QvSignIn, SignInViewState } from '../contract/signin.js';

declare global {
  interface Window {
    qvSignIn: QvSignIn;
  }
}
const { qvSignIn } = window;

const element = <E extends HTMLElement = HTMLElement>(id: string) => document.getElementById(id) as E;
const signInButton = element<HTMLButtonElement>('sign-in');
const serverField = element<HTMLInputElement>('server');
const serverForm = element('server-form');
const message = element('message');
/** An origin as people type it, without "https://". */
const typed = (origin: string | undefined) => (origin ?? '').replace(/^https:\/\//, '');

let state: SignInViewState | undefined;

/**
 * Null or empty text hides the message. Only an error with text marks the server field as invalid;
 * a notice does not.
 */
function showMessage(text: string | null, isError: boolean): void {
  message.hidden = !text;
  message.textContent = text;
  message.classList.toggle('error', isError);
  serverField.ariaInvalid = String(isError && Boolean(text));
}

function editServer(): void {
  element('server-summary').hidden = true;
  serverForm.hidden = false;
  serverField.value = typed(state?.serverOrigin);
  serverField.focus();
  serverField.select();
}

function showWaiting(waiting: boolean): void {
  element('start').hidden = waiting;
  element('waiting').hidden = !waiting;
}

/**
 * Also ends the lock that `signIn` puts on the button. An error takes precedence over a notice.
 */
function render(next: SignInViewState): void {
  state = next;
  showWaiting(next.pending);
  element('server-host').textContent = new URL(next.serverOrigin).host;
  element('version').textContent = `Version ${next.version}`;
  signInButton.disabled = false;
  showMessage(next.error ?? next.notice, next.error !== null);
  if (next.focusServer) editServer();
}

function showFailure(e: unknown): void {
  showWaiting(false); // the message is in the other view
  showMessage(sentenceOf(e), true);
}

/**
 * Nothing here hides the form again, so once it is open the typed text counts, even if a newer
 * state names another server.
 */
const chosenServer = () => (serverForm.hidden ? (state?.serverOrigin ?? '') : serverField.value);

async function signIn(): Promise<void> {
  if (signInButton.disabled) return; // each attempt opens another page, and only the last one could sign in
  signInButton.disabled = true;
  try {
    render(await qvSignIn.start(chosenServer()));
  } catch (e) {
    // No `render` has unlocked the button after a rejection. Left disabled, it would make later
    // attempts return at once.
    signInButton.disabled = false;
    showFailure(e);
  }
}

signInButton.addEventListener('click', () => void signIn());
element('again').addEventListener('click', e => {
  if (e.detail < 2) void signIn(); // ignores the second half of a double click on the button that was in this place
});
serverForm.addEventListener('submit', e => {
  e.preventDefault();
  if (!state?.pending) void signIn(); // ignores a second Enter, pressed before the browser has opened
});
element('change').addEventListener('click', editServer);
element('cloud').addEventListener('click', () => {
  serverField.value = typed(state?.defaultServerOrigin);
  serverField.focus();
});
element('cancel').addEventListener('click', () => void qvSignIn.cancel().then(render, showFailure));
element('embedded').addEventListener('click', () => void qvSignIn.embedded(chosenServer()).catch(showFailure));

// Subscribed before the first state is requested, so that a change during the request is drawn
// too.
qvSignIn.onState(render);
void qvSignIn.getState().then(render, showFailure);
