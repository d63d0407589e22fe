// Keeps room for the window's buttons. They lie over the page, and the browser does not tell the page where.
import type { PageConnection } from './pipe.js';

/** The width that the buttons take up at each end of the title bar, in pixels that no zoom changes. */
export interface ButtonRoom {
  left: number;
  right: number;
}

const BUTTON_WIDTH = 32;
/** The gap between the buttons and the page's own controls. */
const GAP = 24;

/** Reads a layout such as "close,minimize:menu,maximize", in which the colon stands for the title. */
export function roomFor(layout: string): ButtonRoom {
  const [left = 0, right = 0] = layout.split(':').map(side => {
    const buttons = side.split(',').filter(name => ['minimize', 'maximize', 'close'].includes(name.trim()));
    return buttons.length > 0 ? buttons.length * BUTTON_WIDTH + GAP : 0;
  });
  return { left, right };
}

/** Runs in the page, and is sent as text. The page's layout uses the two properties. */
function roomScript({ left, right }: ButtonRoom): void {
  const sheet = new CSSStyleSheet();
  document.adoptedStyleSheets.push(sheet);
  const place = () => {
    const zoom = outerWidth / innerWidth || 1;
    sheet.replaceSync(`:root { --window-buttons-left: ${left / zoom}px; --window-buttons-right: ${right / zoom}px }`);
  };
  place();
  addEventListener('resize', place); // also when the page is zoomed
}

export function leaveRoomForButtons(page: PageConnection, room: ButtonRoom): void {
  const source = `if (window === top) (${roomScript.toString()})(${JSON.stringify(room)})`;
  page.sendAndForget('Page.addScriptToEvaluateOnNewDocument', { source });
}
