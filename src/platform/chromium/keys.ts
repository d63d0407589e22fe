// Keeps the browser from using its own keyboard shortcuts in a page: Ctrl+W would close the app's window, and Ctrl+T open a
// browser. A shortcut that neither the page nor an editor uses goes to the window's menu.
import type { PageConnection } from './pipe.js';

/** These keys stay with the browser, since only it can zoom. "+" is the key beside Backspace. */
const BROWSER_KEYS = ['Ctrl+0', 'Ctrl++', 'Ctrl+Shift++', 'Ctrl+-'];

/** Runs in every frame of a page, isolated from the page's own scripts, and is sent as text. The page gets every key first. */
function keysScript(browser: readonly string[], mac: boolean): void {
  const reportKey = (name: string) => (globalThis as unknown as { qvKey(name: string): void }).qvKey(name);
  const named: Record<number, string> = { 107: '+', 187: '+', 109: '-', 189: '-' };
  /** Names a key by its code, as the browser does, so that Ctrl+W also works on a Cyrillic keyboard. */
  const nameOf = (e: KeyboardEvent) => {
    const control = mac ? e.metaKey : e.ctrlKey;
    const key = e.keyCode >= 48 && e.keyCode <= 90 ? String.fromCharCode(e.keyCode) : (named[e.keyCode] ?? e.key);
    return `${control ? 'Ctrl+' : ''}${e.altKey && !mac ? 'Alt+' : ''}${e.shiftKey ? 'Shift+' : ''}${key}`;
  };
  const editing =
    /^Ctrl\+(Shift\+)?(Arrow(Left|Right|Up|Down)|Home|End|Enter| )$|^Ctrl\+([ACVXYZ]|Shift\+[VZ]|Insert|Delete|Backspace)$/;
  const rich = /^Ctrl\+[BIU]$/;
  /** Shift+F10 is the menu key of keyboards that have none. */
  const desktops = /^Alt\+(F4| )$|^Shift\+F10$/;
  const isShortcut = (e: KeyboardEvent) => {
    const name = nameOf(e);
    if (browser.includes(name) || editing.test(name) || desktops.test(name) || e.isComposing || e.getModifierState('AltGraph'))
      return false;
    if (rich.test(name) && (e.composedPath()[0] as HTMLElement).isContentEditable) return false;
    return /^Ctrl\+|^Alt\+|F\d+$|^Shift\+Escape$/.test(name) && !['Control', 'Shift', 'Alt', 'Meta'].includes(e.key);
  };

  /**
   * Adds a last listener to each element that the event passes, since a page may stop the event anywhere without using the key.
   */
  const watch = (e: KeyboardEvent) => {
    if (!isShortcut(e)) return;
    const done = new AbortController();
    const last = () => {
      if (e.defaultPrevented || (!e.cancelBubble && (e.currentTarget !== window || e.eventPhase === Event.CAPTURING_PHASE)))
        return;
      e.preventDefault();
      if (e.isTrusted) reportKey(nameOf(e));
    };
    for (const step of e.composedPath()) {
      step.addEventListener('keydown', last, { capture: true, signal: done.signal });
      step.addEventListener('keydown', last, { capture: false, signal: done.signal });
    }
    setTimeout(() => done.abort());
  };
  addEventListener('keydown', watch, true);

  // Alt alone opens the menu, but only when it is released, since it is also part of other shortcuts. Alt and the mouse move the
  // window, and then the desktop does not report the click.
  let alone = false;
  let place = '';
  const placeNow = () => `${screenX} ${screenY} ${outerWidth} ${outerHeight}`;
  const other = () => {
    alone = false;
  };
  for (const type of ['mousedown', 'wheel', 'blur']) addEventListener(type, other, { capture: true, passive: true });
  addEventListener(
    'keydown',
    e => {
      alone = e.isTrusted && nameOf(e) === 'Alt+Alt' && !mac;
      if (!e.repeat) place = placeNow();
    },
    true,
  );
  addEventListener('keyup', e => e.key === 'Alt' && alone && place === placeNow() && reportKey('Alt'), true);
  if (location.protocol !== 'isolated-app:') return;
  addEventListener('click', e => {
    if (e.composedPath().some(at => at instanceof Element && at.hasAttribute('data-app-menu'))) reportKey('F10');
  });
}

export function cancelBrowserKeys(page: PageConnection, press: (key: string) => void): void {
  page.on('Runtime.bindingCalled', call => {
    if (call.name === 'qvKey') press(call.payload);
  });
  page.sendAndForget('Runtime.addBinding', { name: 'qvKey', executionContextName: 'quorvel' });
  const source = `(${keysScript.toString()})(${JSON.stringify(BROWSER_KEYS)}, ${process.platform === 'darwin'})`;
  page.sendAndForget('Page.addScriptToEvaluateOnNewDocument', { source, worldName: 'quorvel', runImmediately: true });
}
