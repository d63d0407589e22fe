// A web page embedded in the workbench, which writes <qv-view src partition>.

/** All calls throw before the event "attached". */
export interface ViewElement extends HTMLElement {
  readonly viewId: number;
  readonly url: string;
  load(url: string): Promise<void>;
  reload(): Promise<void>;
  canGo(step: -1 | 1): boolean;
  go(step: -1 | 1): Promise<void>;
  /** Asks the user first if the page wants to be kept. */
  mayClose(): Promise<boolean>;
  /** Runs an expression as if the user had just clicked in the page. */
  run(expression: string): Promise<unknown>;
  /** A PNG of the visible part; null when nothing is drawn. */
  capture(): Promise<Blob | null>;
}

/** The events of <qv-view>, each with the type of its detail. */
export interface ViewEvents {
  attached: { id: number };
  state: { url: string; title: string; loading: boolean; back: boolean; forward: boolean };
  navigated: { url: string; inPage: boolean };
  ready: null;
  failed: { name: string; aborted: boolean; url: string; mainFrame: boolean };
  /** A key that the page has not used, such as "Ctrl+Shift+W". The element also raises a "keydown" for it, for the app's shortcuts. */
  pressed: string;
}

/**
 * A frame at this origin shows a PDF: post its bytes to the frame after its first load. An object URL of the UI's own origin
 * would not work, and a data: address only up to about 1.5 MB.
 */
export const PDF_FRAME_ORIGIN = 'https://pdf.localhost';
