// What differs between desktops, with one file for each. Where a desktop cannot do something, its function says so, and the app
// uses a page or a window of its own.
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

/** The command that starts the app, and the path of its icon. */
export interface Launcher {
  command: string[];
  icon: string;
}

export interface Desktop {
  openExternal(url: string): Promise<boolean>;
  /** Returns the index of the pressed button; null when this desktop cannot show the box, or `hidden` has closed it. */
  message(options: MessageBox, overActiveWindow: boolean, hidden?: AbortController): Promise<number | null>;
  /** Returns absolute paths, none when the user cancels; null when this desktop cannot ask. */
  choosePaths(options: PathQuestion, overActiveWindow: boolean): Promise<string[] | null>;
  /** False when this desktop cannot show a notification. */
  notify(options: Notice): Promise<boolean>;
  registerScheme(scheme: string, command: string[], icon: string): Promise<void>;
  /** Gives the app's windows its name and icon in the taskbar. `appId` is the browser's name for the app. */
  nameWindows(appId: string, launcher: Launcher): Promise<void>;
  /** False when this desktop does not report when the computer wakes up. */
  watchSleep(woke: () => void): Promise<boolean>;
  showProgress(done: number | null): void;
  /** The locale in which the user's system writes dates, such as "de_DE"; null where the browser knows it by itself. */
  dateLocale(): string | null;
  /** The room that this desktop's window buttons take up. */
  windowButtons(): Promise<ButtonRoom>;
}
