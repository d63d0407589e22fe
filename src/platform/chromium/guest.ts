// What the main process hears from the inside of an embedded page.
import type { MenuContext } from '../platform.js';
import type { Session } from './pipe.js';

type Heard = { focused: boolean } | { menu: MenuContext };

/** Runs in every frame of an embedded page, and is sent as text. */
function guestScript(): void {
  const tell = (heard: Heard) => (globalThis as unknown as { qvTell(m: string): void }).qvTell(JSON.stringify(heard));
  for (const type of ['focus', 'blur'])
    addEventListener(type, e => {
      if (e.target === window) tell({ focused: type === 'focus' });
    });
  if (document.hasFocus()) tell({ focused: true });

  addEventListener('contextmenu', e => {
    if (e.defaultPrevented) return;
    e.preventDefault();
    const at = e.composedPath()[0] as HTMLElement;
    const field = at instanceof HTMLInputElement || at instanceof HTMLTextAreaElement ? at : null;
    const selection = field ? field.value.slice(field.selectionStart ?? 0, field.selectionEnd ?? 0) : String(getSelection());
    const editable = field ? !field.readOnly && !field.disabled : at.isContentEditable;
    const secret = field?.type === 'password';
    tell({
      menu: {
        x: e.clientX,
        y: e.clientY,
        link: at.closest('a')?.href ?? '',
        image: at instanceof HTMLImageElement ? at.currentSrc : '',
        selection: secret ? '' : selection,
        editable,
        can: {
          undo: editable && document.queryCommandEnabled('undo'),
          redo: editable && document.queryCommandEnabled('redo'),
          cut: editable && selection !== '' && !secret,
          copy: selection !== '' && !secret,
          paste: editable,
        },
      },
    });
  });
}

/** The script has a world of its own, out of the page's reach. */
export async function listenToGuest(
  page: Session,
  on: { focus(focused: boolean): void; menu(m: MenuContext): void },
): Promise<void> {
  page.on('Runtime.bindingCalled', p => {
    if (p.name !== 'qvTell') return;
    const heard = JSON.parse(p.payload) as Heard;
    if ('menu' in heard) on.menu(heard.menu);
    else on.focus(heard.focused);
  });
  await page.send('Runtime.addBinding', { name: 'qvTell', executionContextName: 'quorvel' });
  await page.send('Page.addScriptToEvaluateOnNewDocument', { source: `(${guestScript.toString()})()`, worldName: 'quorvel' });
}
