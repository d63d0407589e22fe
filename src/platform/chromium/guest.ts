// What the main process hears from the inside of embedded pages.
import type { MenuContext } from '../platform.js';
import type { Session } from './pipe.js';

interface Point {
  x: number;
  y: number;
}
type Heard = { focused: boolean } | { corner: Point } | { fullscreen: true } | { menu: MenuContext };

/** Runs in every frame of an embedded page, and is sent as text. */
function guestScript(): void {
  const tell = (heard: Heard) => (globalThis as unknown as { qvTell(m: string): void }).qvTell(JSON.stringify(heard));
  for (const type of ['focus', 'blur'])
    addEventListener(type, e => {
      if (e.target === window) tell({ focused: type === 'focus' });
    });
  if (document.hasFocus()) tell({ focused: true });

  // A frame within the page doesn't know where it lies. The outermost one knows where its corner is on the screen,
  // and the mouse comes through it.
  if (window === top) {
    let told = '';
    addEventListener(
      'mouseover',
      e => {
        const corner = { x: e.screenX - e.clientX, y: e.screenY - e.clientY };
        if (told !== (told = JSON.stringify(corner))) tell({ corner });
      },
      true,
    );
  }
  document.addEventListener('fullscreenchange', () => {
    if (document.fullscreenElement) tell({ fullscreen: true });
  });
  addEventListener('contextmenu', e => {
    if (e.defaultPrevented) return;
    e.preventDefault();
    const at = e.composedPath()[0] as HTMLElement;
    const editable = at.isContentEditable || (at.matches('input, textarea') && !at.matches(':read-only, :disabled'));
    const selection = at.matches('[type=password]') ? '' : String(getSelection());
    const can = (command: string) => editable && document.queryCommandEnabled(command);
    tell({
      menu: {
        x: e.screenX,
        y: e.screenY,
        link: at.closest('a')?.href ?? '',
        image: at instanceof HTMLImageElement ? at.currentSrc : '',
        selection,
        editable,
        can: { undo: can('undo'), redo: can('redo'), cut: editable && selection !== '', copy: selection !== '', paste: editable },
      },
    });
  });
}

export interface GuestListener {
  focus(focused: boolean): void;
  /** Where the page's corner lies on the screen. */
  corner(at: Point): void;
  /** The browser lets every page do it. */
  fullscreen(): void;
  /** The point is one of the screen. */
  menu(m: MenuContext): void;
}

/** `page` is an embedded page, or a frame of one that the browser keeps in a process of its own. */
export async function listenToGuest(page: Session, on: GuestListener): Promise<void> {
  page.on('Runtime.bindingCalled', p => {
    if (p.name !== 'qvTell') return;
    const heard = JSON.parse(p.payload) as Heard;
    if ('menu' in heard) on.menu(heard.menu);
    else if ('corner' in heard) on.corner(heard.corner);
    else if ('fullscreen' in heard) on.fullscreen();
    else on.focus(heard.focused);
  });
  // The script has a world of its own, out of the page's reach.
  await page.send('Runtime.addBinding', { name: 'qvTell', executionContextName: 'quorvel' });
  await page.send('Page.addScriptToEvaluateOnNewDocument', {
    source: `(${guestScript.toString()})()`,
    worldName: 'quorvel',
    runImmediately: true,
  });
}
