// What differs from one desktop to the next, each in a file of its own. Whatever a desktop cannot do
// it says so, and the app does it with a page or a window of its own.
import type { Dialogs, System } from '../platform.js';
import type { ButtonRoom } from './window-buttons.js';

type Message = Parameters<Dialogs['message']>[0];
export type MessageBox = Omit<Message, 'parent' | 'detail'> &
  Required<Pick<Message, 'title' | 'defaultId' | 'cancelId'>> & { detail?: string };
export interface PathQuestion {
  what: 'folder' | 'save';
  title: string;
  start?: string;
  showHidden?: boolean;
  /** The name of the file to save. */
  name?: string;
}
export type Notice = Parameters<System['notify']>[0];

/** How the desktop starts the app, and the file of its picture. */
export interface Launcher {
  command: string[];
  icon: string;
}

export interface Desktop {
  openExternal(url: string): Promise<boolean>;
  /** The position of the pressed button; null when nothing here can show the box, or it was taken away by `hidden`. */
  message(options: MessageBox, overActiveWindow: boolean, hidden?: AbortController): Promise<number | null>;
  /** Absolute paths, none when the user cancels; null when nothing here can ask. */
  choosePaths(options: PathQuestion, overActiveWindow: boolean): Promise<string[] | null>;
  /** False when this desktop cannot show a notification. */
  notify(options: Notice): Promise<boolean>;
  registerScheme(scheme: string, command: string[], icon: string): Promise<void>;
  /** Gives the app's windows its name and picture in the taskbar. `appId` is the browser's name for the app. */
  nameWindows(appId: string, launcher: Launcher): Promise<void>;
  /** False when this desktop does not tell when the computer wakes. */
  watchSleep(woke: () => void): Promise<boolean>;
  showProgress(done: number | null): void;
  /** How the user's system writes dates, such as "de_DE"; null where the browser knows by itself. */
  dateLocale(): string | null;
  /** Where this desktop puts the buttons of a window. */
  windowButtons(): Promise<ButtonRoom>;
}
