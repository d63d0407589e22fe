// The embedded web page: the workbench writes <qv-view src partition>.

/** Before "attached" every call throws. */
export interface ViewElement extends HTMLElement {
  readonly viewId: number;
  readonly url: string;
  load(url: string): Promise<void>;
  reload(): Promise<void>;
  canGo(step: -1 | 1): boolean;
  go(step: -1 | 1): Promise<void>;
  /** Asks the user first when the page wants to be kept. */
  mayClose(): Promise<boolean>;
  /** One expression, run as if the user had just clicked. */
  run(expression: string): Promise<unknown>;
  /** A PNG of the visible part; null when nothing is drawn. */
  capture(): Promise<Blob | null>;
}

/** Events of <qv-view>, each with this detail. */
export interface ViewEvents {
  attached: { id: number };
  state: { url: string; title: string; loading: boolean; back: boolean; forward: boolean };
  navigated: { url: string; inPage: boolean };
  ready: null;
  failed: { name: string; aborted: boolean; url: string; mainFrame: boolean };
  /** A key that the page has not used, such as "Ctrl+Shift+W". It also comes as a "keydown", for the app's shortcuts. */
  pressed: string;
}

/**
 * A frame at this origin shows the PDF whose bytes are posted to it after its first load. The browser shows none by an
 * object URL of the UI's own origin, and by a data: address none above about 1.5 MB.
 */
export const PDF_FRAME_ORIGIN = 'https://pdf.localhost';
