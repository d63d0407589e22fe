// Runs in the page, as a part of page-script.ts. It is sent as text, so it can use nothing from outside itself.
import type { ScriptLine } from './page-messages.js';

export function keepPageInPlace({ sendToMain }: ScriptLine): void {
  // The page may reload itself, but not go to another address. Whether it may close is for the main process to decide.
  const entry = location.href.split('#')[0];
  let reloading = false;
  navigation.addEventListener('navigate', e => {
    reloading = !e.destination.sameDocument && e.destination.url.split('#')[0] === entry;
    const savesOwnFile = e.downloadRequest !== null && e.destination.url.startsWith('blob:');
    if (!e.destination.sameDocument && !reloading && !savesOwnFile) e.preventDefault();
  });
  addEventListener('beforeunload', e => {
    if (!reloading) e.preventDefault();
  });
  for (const type of ['move', 'resize']) addEventListener(type, () => sendToMain('moved'));
  matchMedia('(prefers-color-scheme: dark)').addEventListener('change', e => sendToMain('dark', e.matches));

  // The UI opens no windows and does not leave its address. The main process gets the address of each link instead.
  const leave = (url: string) => sendToMain('link', url);
  window.open = url => {
    if (url) leave(new URL(url, location.href).href);
    return null;
  };
  const follow = (e: MouseEvent) => {
    const link = e.composedPath().find(el => el instanceof HTMLAnchorElement && el.href !== '') as HTMLAnchorElement | undefined;
    if (!link || e.defaultPrevented || e.button === 2 || link.href.startsWith(location.href.split('#')[0] + '#')) return;
    e.preventDefault();
    leave(link.href);
  };
  addEventListener('click', follow);
  addEventListener('auxclick', follow);
}
