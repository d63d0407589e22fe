// The window in which the app asks something on a desktop that has no dialogs of its own.

/** In the page's address, as JSON under "question". */
export type DialogQuestion =
  | {
      what: 'message';
      title: string;
      message: string;
      detail: string;
      buttons: string[];
      defaultId: number;
    }
  | { what: 'folder' | 'save'; title: string; folder: string; name: string; showHidden: boolean };

/** The index of the pressed button, or what was chosen within a folder; null when the user closes the dialog. */
export type DialogAnswer = number | { folder: string; names: string[] } | null;

export interface FolderListing {
  path: string;
  /** Null at the top. */
  parent: string | null;
  entries: { name: string; folder: boolean }[];
}

/** `window.qvDialog` of the page. */
export interface QvDialog {
  /** With hidden files. Fails with a sentence for a folder that cannot be read. */
  list(folder: string): Promise<FolderListing>;
  /** `id` is in the page's address. Closes the window. */
  answer(id: string, answer: DialogAnswer): Promise<void>;
}
