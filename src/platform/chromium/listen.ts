// Reports events from inside pages to the main process, from our own pages and embedded ones.
import type { MenuContext } from '../platform.js';
import { cancelBrowserKeys } from './keys.js';
import type { PageConnection } from './pipe.js';

interface Point {
  x: number;
  y: number;
}
/** The same point in the coordinates of the page and of the screen. They differ in scale when the page is zoomed. */
interface Mouse {
  page: Point;
  screen: Point;
}
type Heard =
  | { focused: boolean }
  | { entered: Mouse }
  | { fullscreen: true }
  | { menu: Omit<MenuContext, 'x' | 'y'>; at: Mouse; isOutermost: boolean }
  | { leave: string }
  | { close: true }
  | { click: true };

/** How many pixels of the screen one pixel of the page takes up. The screen's density makes no difference. */
export async function zoomOf(page: PageConnection): Promise<number> {
  const metrics = await page.send('Page.getLayoutMetrics').catch(() => null); // the page has gone
  return metrics?.cssVisualViewport.zoom ?? 1;
}

/** Runs in every frame of a page, and is sent as text. */
function listenScript(countsClicks: boolean): void {
  const reportEvent = (heard: Heard) => (globalThis as unknown as { qvTell(m: string): void }).qvTell(JSON.stringify(heard));
  for (const type of ['focus', 'blur'])
    addEventListener(type, e => {
      if (e.target === window) reportEvent({ focused: type === 'focus' });
    });
  if (document.hasFocus()) reportEvent({ focused: true });

  const mouseOf = (e: MouseEvent): Mouse => ({ page: { x: e.clientX, y: e.clientY }, screen: { x: e.screenX, y: e.screenY } });
  // A frame within the page does not know its position. The outermost page learns it when the mouse enters the frame.
  if (window === top) {
    const isFrame = (at: EventTarget | null) => at instanceof HTMLIFrameElement || at instanceof HTMLFrameElement;
    addEventListener('mouseover', e => isFrame(e.target) && reportEvent({ entered: mouseOf(e) }), true);
    // For an address that belongs to another program, such as a quorvel:// link, the browser might show an error page.
    window.navigation?.addEventListener('navigate', e => {
      const { url } = e.destination;
      if (/^(https?|about|blob|data|javascript|isolated-app):/i.test(url)) return;
      e.preventDefault();
      reportEvent({ leave: url });
    });
    addEventListener('qv-close', () => reportEvent({ close: true }));
  }
  if (countsClicks)
    for (const type of ['mousedown', 'keydown']) addEventListener(type, e => e.isTrusted && reportEvent({ click: true }), true);
  document.addEventListener('fullscreenchange', () => {
    if (document.fullscreenElement) reportEvent({ fullscreen: true });
  });

  // Replaces the word for which the last menu was opened. A right click puts the cursor into the word, or selects it.
  let replace: (by: string) => void = () => {};
  Object.assign(globalThis, { qvReplace: (by: string) => replace(by) });
  const wordAt = (at: HTMLElement): { word: string; replace(by: string): void } | null => {
    const field = at instanceof HTMLInputElement || at instanceof HTMLTextAreaElement ? at : null;
    const selection = getSelection();
    const node = selection?.anchorNode;
    const [from, to] = field
      ? [field.selectionStart ?? 0, field.selectionEnd ?? 0]
      : [selection?.anchorOffset ?? 0, selection?.focusOffset ?? 0].toSorted((a, b) => a - b);
    const selected = node instanceof Text && node === selection?.focusNode ? node.data : '';
    const text = field ? field.value : selected;
    const words = new Intl.Segmenter(undefined, { granularity: 'word' }).segment(text);
    const found = [words.containing(from), from! > 0 ? words.containing(from! - 1) : undefined].find(part => part?.isWordLike);
    if (!found || to! > found.index + found.segment.length) return null;
    const end = found.index + found.segment.length;
    return {
      word: found.segment,
      replace(by) {
        at.focus();
        if (field) field.setSelectionRange(found.index, end);
        else selection!.setBaseAndExtent(node!, found.index, node!, end);
        document.execCommand('insertText', false, by); // unlike a new value, this can be undone
      },
    };
  };
  addEventListener('contextmenu', e => {
    if (e.defaultPrevented) return;
    e.preventDefault();
    if (!e.isTrusted) return; // otherwise a page in the background could open its menu while the user does something else
    const at = e.composedPath()[0] as HTMLElement;
    const editable = at.isContentEditable || (at.matches('input, textarea') && !at.matches(':read-only, :disabled'));
    const selection = at.matches('[type=password]') ? '' : String(getSelection());
    const spoken = editable && at.spellcheck && !at.matches('[type=password]') ? wordAt(at) : null;
    replace = spoken?.replace ?? (() => {});
    const can = (command: string) => editable && document.queryCommandEnabled(command);
    reportEvent({
      at: mouseOf(e),
      isOutermost: window === top,
      menu: {
        link: at.closest('a')?.href ?? '',
        image: at instanceof HTMLImageElement ? at.currentSrc : '',
        selection,
        editable,
        word: spoken?.word ?? '',
        can: { undo: can('undo'), redo: can('redo'), cut: editable && selection !== '', copy: selection !== '', paste: editable },
      },
    });
  });
}

/** Runs in the page's own script context. The browser ignores `close()` in a page that no script has opened. */
export const HEAR_CLOSE = `window.close = () => void dispatchEvent(new Event('qv-close'));`;

export const MAY_PRINT = 'May this page print?';
/**
 * Runs there too. The browser's print dialog covers the whole window and takes its keys, even for a page that is not in sight. So
 * the page first has to ask the main process, by a question that the user never sees: only a question makes a script wait.
 */
export const ASK_TO_PRINT = `{ const { confirm, print } = window; window.print = () => void (confirm('${MAY_PRINT}') && print()) }`;

export interface PageListener {
  /** The page has tried to go to an address for another program, and was kept. */
  leave?(url: string): void;
  /** The page has called `close()`; see `HEAR_CLOSE`. */
  close?(): void;
  /** The user has clicked in the page, or pressed a key there. */
  click?(): void;
  /** A key that the page has not used, such as "Ctrl+Shift+R"; "Alt" stands for that key alone. */
  press(key: string): void;
  focus(focused: boolean): void;
  /** The page has gone full screen, which the browser lets every page do. */
  fullscreen(): void;
  /** A right click. `replace` puts another word in the place of the one under the pointer. */
  menu(context: MenuContext, replace: (by: string) => Promise<void>): void;
}

/**
 * `page` may also be a frame that the browser keeps in a process of its own. `corner` is the position of the outermost page on
 * the screen. All its frames share this object, since only the outermost page can fill it in.
 */
export async function listenToPage(page: PageConnection, corner: Point, on: PageListener): Promise<void> {
  /** Converts a distance in the page to pixels of the screen. */
  const onScreen = async ({ x, y }: Point): Promise<Point> => {
    const zoom = await zoomOf(page);
    return { x: x * zoom, y: y * zoom };
  };
  page.on('Runtime.bindingCalled', async call => {
    if (call.name !== 'qvTell') return;
    const heard = JSON.parse(call.payload) as Heard;
    if ('menu' in heard) {
      const { at, isOutermost } = heard;
      const point = isOutermost ? await onScreen(at.page) : { x: at.screen.x - corner.x, y: at.screen.y - corner.y };
      on.menu({ ...heard.menu, ...point }, async by => {
        await page.send('Runtime.evaluate', {
          expression: `qvReplace(${JSON.stringify(by)})`,
          contextId: call.executionContextId,
          userGesture: true,
        });
      });
    } else if ('entered' in heard) {
      const { x, y } = await onScreen(heard.entered.page);
      Object.assign(corner, { x: heard.entered.screen.x - x, y: heard.entered.screen.y - y });
    } else if ('fullscreen' in heard) on.fullscreen();
    else if ('leave' in heard) on.leave?.(heard.leave);
    else if ('close' in heard) on.close?.();
    else if ('click' in heard) on.click?.();
    else on.focus(heard.focused);
  });
  page.sendAndForget('Runtime.enable'); // this also adds the bindings to a page that runs already
  cancelBrowserKeys(page, on.press);
  // The script runs isolated from the page's own scripts.
  await Promise.all([
    page.send('Runtime.addBinding', { name: 'qvTell', executionContextName: 'quorvel' }),
    page.send('Page.addScriptToEvaluateOnNewDocument', {
      source: `(${listenScript.toString()})(${on.click !== undefined})`,
      worldName: 'quorvel',
      runImmediately: true,
    }),
  ]);
}
