// Takes the browser's own keyboard shortcuts out of a page: Ctrl+W there would close the app's window, Ctrl+T open a browser.
import type { Session } from './pipe.js';

/** What stays: items of the application menu, which the browser does as the menu would. "+" is the key beside Backspace. */
const MENU_KEYS = ['Ctrl+R', 'Ctrl+Shift+R', 'Ctrl+Shift+I', 'Ctrl+0', 'Ctrl++', 'Ctrl+Shift++', 'Ctrl+-', 'F11', 'Ctrl+Q'];

/** Runs in every frame of a page, out of the page's reach, and is sent as text. The page itself comes first with every key. */
export function keysScript(menu: readonly string[], mac: boolean): void {
  const named: Record<number, string> = { 107: '+', 187: '+', 109: '-', 189: '-' };
  /** By code, as the browser does: with Cyrillic letters Ctrl+W is still Ctrl+W. */
  const nameOf = (e: KeyboardEvent) => {
    const control = mac ? e.metaKey : e.ctrlKey;
    const key = e.keyCode >= 48 && e.keyCode <= 90 ? String.fromCharCode(e.keyCode) : (named[e.keyCode] ?? e.key);
    return `${control ? 'Ctrl+' : ''}${e.altKey && !mac ? 'Alt+' : ''}${e.shiftKey ? 'Shift+' : ''}${key}`;
  };
  const editing =
    /^Ctrl\+(Shift\+)?(Arrow(Left|Right|Up|Down)|Home|End|Enter| )$|^Ctrl\+([ACVXYZ]|Shift\+[VZ]|Insert|Delete|Backspace)$/;
  const rich = /^Ctrl\+[BIU]$/;
  const desktops = /^Alt\+(F4| )$/;
  const isShortcut = (e: KeyboardEvent) => {
    const name = nameOf(e);
    if (menu.includes(name) || editing.test(name) || desktops.test(name) || e.isComposing || e.getModifierState('AltGraph'))
      return false;
    if (rich.test(name) && (e.composedPath()[0] as HTMLElement).isContentEditable) return false;
    return /^Ctrl\+|^Alt\+|F\d+$|^Shift\+Escape$/.test(name) && !['Control', 'Shift', 'Alt', 'Meta'].includes(e.key);
  };

  /**
   * A listener behind all others on each step of the way, since a page may end the way anywhere
   * without using the key.
   */
  const watch = (e: KeyboardEvent) => {
    if (!isShortcut(e)) return;
    const done = new AbortController();
    const last = () => {
      if (e.cancelBubble || (e.currentTarget === window && e.eventPhase !== Event.CAPTURING_PHASE)) e.preventDefault();
    };
    for (const step of e.composedPath())
      for (const capture of [true, false]) step.addEventListener('keydown', last, { capture, signal: done.signal });
    setTimeout(() => done.abort());
  };
  addEventListener('keydown', watch, true);
}

export function cancelBrowserKeys(page: Session): void {
  const source = `(${keysScript.toString()})(${JSON.stringify(MENU_KEYS)}, ${process.platform === 'darwin'})`;
  page.tell('Page.addScriptToEvaluateOnNewDocument', { source, worldName: 'quorvel', runImmediately: true });
}
