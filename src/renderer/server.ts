// Shows one page of a server in a window of its own. For a pop-up there is no address here: the app fills <main>.
import type { ViewElement, ViewEvents } from '../contract/view.js';
import { retryTarget } from './retry-target.js';

const RETRY_MS = 30_000;
const element = (id: string) => document.getElementById(id)!;
const asked = new URLSearchParams(location.search);
const start = asked.get('url');

if (start) {
  const { origin, host } = new URL(start);
  document.title = element('title').textContent = asked.get('title') ?? 'Quorvel';
  element('reason').textContent =
    `Quorvel couldn't connect to ${host}. Check your internet connection. The app reconnects on its own when the server is back.`;

  const view = document.createElement('qv-view') as ViewElement;
  const on = <E extends keyof ViewEvents>(event: E, onDetail: (detail: ViewEvents[E]) => void) =>
    view.addEventListener(event, e => onDetail((e as CustomEvent<ViewEvents[E]>).detail));
  const waiting = element('waiting');
  waiting.textContent = `Waiting for ${host}...`;
  waiting.hidden = false;
  const offline = element('offline');
  const again = element('again') as HTMLButtonElement;
  let target = start;

  const retry = () => {
    if (offline.hidden || again.disabled) return;
    again.disabled = true;
    void view.load(target).catch(() => {}); // the "failed" event reports it
  };
  again.addEventListener('click', retry);
  addEventListener('online', retry);
  setInterval(() => navigator.onLine && retry(), RETRY_MS);

  on('ready', () => {
    if (offline.hidden) view.focus(); // the user opens this window to type
  });
  on('navigated', () => {
    waiting.hidden = offline.hidden = true;
    view.inert = false;
  });
  on('failed', ({ mainFrame, aborted, name, url }) => {
    if (!mainFrame || aborted) return;
    target = retryTarget(url, origin);
    element('code').textContent = name;
    waiting.hidden = true;
    offline.hidden = again.disabled = false;
    view.inert = true; // it is covered, so Tab must skip it
    again.focus();
  });
  view.setAttribute('src', start);
  element('main').prepend(view);
}
