// Frames one page of a server in a window of its own. A pop-up comes without an address: the app fills <main>.
import type { ViewElement, ViewEvents } from '../contract/view.js';
import { retryTarget } from './retry-target.js';

const RETRY_MS = 30_000;
const asked = new URLSearchParams(location.search);
const main = document.querySelector('main')!;
const title = document.getElementById('title')!;

function showOffline(view: ViewElement, { name, url }: ViewEvents['failed'], serverOrigin: string): void {
  hideOffline();
  const template = document.getElementById('offline-page') as HTMLTemplateElement;
  const page = (template.content.cloneNode(true) as DocumentFragment).firstElementChild as HTMLElement;
  page.querySelector('p')!.textContent =
    `Quorvel couldn't connect to ${new URL(serverOrigin).host}. Check your internet connection. The app reconnects on its own when the server is back.`;
  page.querySelector('small')!.textContent = name;
  const retry = () => void view.load(retryTarget(url, serverOrigin)).catch(() => {}); // told by the next "failed"
  page.querySelector('button')!.addEventListener('click', retry);
  const stop = new AbortController();
  addEventListener('online', retry, { signal: stop.signal });
  const timer = setInterval(() => navigator.onLine && retry(), RETRY_MS);
  hideOffline = () => {
    stop.abort();
    clearInterval(timer);
    page.remove();
    hideOffline = () => {};
  };
  main.append(page);
}
let hideOffline = () => {};

const start = asked.get('url');
if (start) {
  const fixedTitle = asked.get('title') ?? 'Quorvel';
  const serverOrigin = new URL(start).origin;
  document.title = title.textContent = fixedTitle;
  const view = document.createElement('qv-view') as ViewElement;
  view.setAttribute('src', start);
  const on = <E extends keyof ViewEvents>(event: E, take: (detail: ViewEvents[E]) => void) =>
    view.addEventListener(event, e => take((e as CustomEvent<ViewEvents[E]>).detail));
  on('navigated', () => hideOffline());
  on('failed', failure => {
    if (failure.mainFrame && !failure.aborted) showOffline(view, failure, serverOrigin);
  });
  main.append(view);
}
