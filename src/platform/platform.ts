// What the app may ask of the desktop. The app imports these types only; the folder chromium/ implements them.
import type { PageConversion } from '../contract/channel.js';
import type { Off } from '../system/signal.js';

export type { Off };
export interface Rect {
  x: number;
  y: number;
  width: number;
  height: number;
}

export interface Platform {
  app: App;
  channels: Channels;
  windows: Windows;
  views: Views;
  sessions: Sessions;
  dialogs: Dialogs;
  system: System;
  secrets: Secrets;
}

export interface App {
  readonly dataDir: string;
  readonly logDir: string;
  /**
   * False: exit, as another instance runs and has received our arguments, or as the user wants no second one on this computer.
   * Fails with a sentence for the user.
   * `meanwhile` is called when there is nothing to do but to wait for the desktop shell: the time to load slow code. It
   * answers which page the first window will show, which then begins to open before its owner is made.
   */
  start(meanwhile?: () => Promise<string>): Promise<boolean>;
  /** Prints the sentence, and shows it in a box of the desktop when there is no terminal to read it in. */
  sayWhyNotStarted(message: string): Promise<void>;
  /** Starts the app once more, which the user is offered when the browser has died. Called as this process ends; set it. */
  startAgain: () => void;
  /** Arguments of a second launch; a deep link is one of them. Early ones wait for the first listener. */
  onSecondInstance(f: (argv: string[]) => void): Off;
  onWindowsClosed(f: () => void): Off;
  /** A listener that answers false keeps the app running. */
  onBeforeQuit(f: () => boolean | Promise<boolean>): Off;
  /** The computer has woken up from sleep. */
  onWake(f: () => void): Off;
  /** The process of a page has ended by itself: of a window, or of an embedded page (then `window` is null). */
  onPageGone(f: (page: { window: AppWindow | null; url: string; reason: string; exitCode: number }) => void): Off;
  /** Another process of the browser has ended by itself: the one for graphics, or the browser itself, and with it the app. */
  onChildGone(f: (child: { type: string; reason: string; exitCode: number | null }) => void): Off;
  /** A window that has not answered for a while, by the address of its page; told once until it answers again. */
  onUnresponsive(f: (url: string) => void): Off;
  /** Runs after the quit is decided; the app waits for it. */
  onWillQuit(f: () => void | Promise<void>): Off;
  /** `failed` gives the process another exit code. */
  quit(options?: { force?: boolean; failed?: boolean }): Promise<void>;
  /**
   * Answers a path of the UI's origin, such as "/photo", for the pages' images and requests. Nobody else
   * on this machine can ask for it, unlike the UI's files. Set it before windows open.
   */
  serve(path: string, f: (query: URLSearchParams) => Promise<Served | null>): void;
  /** Answers a path of the UI with a script that may be long. Each page gets it anew, never from the browser's cache. */
  serveScript(path: string, f: () => string): void;
}
export interface Served {
  type: string;
  body: Uint8Array;
}

// ---- pages and their bridge ----

/** Members of the one object a page gets; a nested record is a group of members. */
export type BridgeMembers = { readonly [member: string]: BridgeMember | BridgeMembers };
export interface BridgeMember {
  readonly kind: 'invoke' | 'send' | 'subscribe';
  readonly channel: string;
  /** For an "invoke", one conversion for each argument. */
  readonly args?: readonly PageConversion[];
}
export interface PageBridge {
  readonly name: string;
  readonly members: BridgeMembers;
}

/**
 * Messages of the pages. Only the main frame of a window gets through, and only on channels that its
 * own bridge names; everything else fails with "Forbidden". What a page sends is untrusted: convert it.
 */
export interface Channels {
  handle(channel: string, f: (from: AppWindow, ...args: unknown[]) => unknown): Off;
  on(channel: string, f: (from: AppWindow, ...args: unknown[]) => void): Off;
}

export interface Windows {
  /**
   * The menu of a window, asked for each time it opens: by a click on the page's element with the attribute
   * "data-app-menu", by Alt or by F10. The keys of its items work without it.
   */
  menu: (of: AppWindow) => MenuLine[];
  onOpening(f: (w: AppWindow) => void): Off;
  /** Resolves once pushes reach the page. Messages that the page sends earlier are delivered after that. */
  open(options: WindowOptions): Promise<AppWindow>;
  all(): AppWindow[];
  workAreas(): Promise<Rect[]>;
}

/** An item, or null for a separator. */
export type MenuLine = MenuItem | null;
export interface MenuItem {
  label: string;
  /** The item's keyboard shortcut, such as "Ctrl+Shift+R". */
  keys?: string;
  checked?: boolean;
  disabled?: boolean;
  /** Runs once the menu has gone and the focus is back where it was. */
  click?: () => unknown;
  /** A submenu, in place of `click`. */
  menu?: MenuLine[];
}

/** What every editor can do. */
export type EditCommand = 'undo' | 'redo' | 'cut' | 'copy' | 'paste' | 'pasteAndMatchStyle' | 'delete' | 'selectAll';

export type ZoomStep = 'in' | 'out' | 'actual';

export interface WindowOptions {
  /** Path in the UI, such as "/index.html". The page shows a PDF through a frame at `PDF_FRAME_ORIGIN`. */
  page: string;
  bridge?: PageBridge;
  bounds?: Partial<Rect>;
  maximized?: boolean;
  minSize?: { width: number; height: number };
  /** The window lies over this one and closes with it. */
  parent?: AppWindow;
  /** Judges each <qv-view> of the page before anything loads. Null, or a window without this, refuses it. */
  attach?(asked: { partition: string; url: string }): ViewSetup | null;
}

export interface AppWindow extends MenuPage {
  readonly id: number;
  readonly closed: boolean;
  readonly focused: boolean;
  /** Resolves once the page's listeners have run: wait for it to hold back a fast producer. */
  push(channel: string, payload: unknown): Promise<void>;
  /** Bounds are those the window has when neither maximised nor minimised. */
  state(): Promise<{ bounds: Rect; maximized: boolean; minimized: boolean }>;
  setBounds(b: Partial<Rect>): Promise<void>;
  /** Brings the window to the front, also when it is minimised. */
  focus(): Promise<void>;
  minimize(): Promise<void>;
  maximize(): Promise<void>;
  restore(): Promise<void>;
  /** With `fresh`, nothing comes from the browser's cache. */
  reload(options?: { fresh?: boolean }): Promise<void>;
  /** Makes everything in the window larger or smaller by one step, or gives it its actual size again. */
  zoom(step: ZoomStep): Promise<void>;
  toggleFullScreen(): Promise<void>;
  toggleDevTools(): Promise<void>;
  /** Shows a fraction from 0 to 1 in the window's title, and on the taskbar where the desktop can; null takes it away. */
  setProgress(done: number | null): void;

  /** Asks the onClosing listeners first, as the window's own close button does, even if they have not answered the last time yet. */
  close(): Promise<void>;
  /** Closes without asking. */
  destroy(): Promise<void>;
  onClosing(f: () => boolean | Promise<boolean>): Off;
  onClosed(f: () => void): Off;
  /** The page has lost all that it knew: it was loaded anew (told before the new one says anything), has died or was closed. */
  onPageEnded(f: () => void): Off;
  onBoundsChanged(f: () => void): Off;
  /** A link or window.open of the page. Nothing opens by itself. */
  onLink(f: (url: string) => void): Off;
  onLoadFailed(f: (e: LoadError) => void): Off;
}

export interface LoadError {
  /** "ERR_CONNECTION_REFUSED" and the like. */
  name: string;
  /** The navigation was given up for a newer one, or refused by the app: not an outage. */
  aborted: boolean;
  url: string;
  mainFrame: boolean;
}

// ---- embedded web pages: the page writes <qv-view src partition>, see chromium/page-views.ts ----

export interface Views {
  onOpening(f: (view: View) => void): Off;
  get(id: number): View | undefined;
  in(window: AppWindow): View[];
  all(): View[];
}

export interface ViewSetup {
  partition: string;
  guard: ViewGuard;
  /** Read-only globals for the page shown, each frozen. */
  globals?: Record<string, unknown>;
  /** Read-only globals for pop-ups of the page. */
  popupGlobals?: Record<string, unknown>;
  /** Asked before a page is left that wants to be kept, as for a text that is not saved. Without this, every page may be left. */
  mayLeave?(view: View): Promise<boolean>;
  /** Hands over the contents, pop-ups included, before their first request leaves. */
  attached?(view: View): void;
}

export interface ViewGuard {
  /**
   * Called before the request leaves, for navigations of the top frame that the page starts, and for
   * every server redirect of one, also of the app's own loads. False cancels.
   */
  navigate(url: string, how: 'page' | 'redirect', view: View): boolean;
  /**
   * Each window.open and each link to a new window, as often as `View.mayOpen` allows. Answer the UI page that frames the pop-up, or null for none.
   * The address is loaded anew, by GET and under this guard, so a pop-up has no opener. It closes with the window that it comes from.
   */
  open(url: string, view: View): string | null;
  /** What a page asks for ("fullscreen", "clipboard-sanitized-write", ...); refused without this. */
  permission?(name: string, origin: string): boolean;
}

export interface View extends MenuPage {
  /** No id is used twice in a run. */
  readonly id: number;
  /** The window whose page holds the element. */
  readonly window: AppWindow;
  readonly cookieStore: Session;
  readonly destroyed: boolean;
  readonly url: string;
  readonly title: string;
  readonly loading: boolean;
  /** What could not be loaded and why, while the browser shows its error page in its place. */
  readonly failure: Pick<LoadError, 'url' | 'name'> | null;
  /** The user has clicked in the page, pressed a key there or taken it somewhere. */
  readonly touched: boolean;
  /** Resolves when the page has loaded; fails with the reason, such as "ERR_CONNECTION_REFUSED". */
  load(url: string): Promise<void>;
  reload(): Promise<void>;
  /** Whether the page may be closed. Asks `ViewSetup.mayLeave` only if the page wants to be kept. */
  mayClose(): Promise<boolean>;
  /** Whether the history has an entry in that direction, as the browser last told. */
  canGo(step: -1 | 1): boolean;
  /** Resolves as `load` does; does nothing at the end of the history. */
  go(step: -1 | 1): Promise<void>;
  /**
   * Runs one expression in the page's own script context and waits for a promise. May never answer. `gesture`: the user has
   * asked for it. Nobody may be there otherwise, so what the page asks meanwhile, or has asked, gets no for an answer.
   * `click`: it counts as a click in the page, as a gesture does.
   */
  run(expression: string, options?: { gesture?: boolean; click?: boolean }): Promise<unknown>;
  /**
   * The last thing that the page asked or told in a dialog since the last `click`, unless the user has agreed; else empty.
   * Whoever passes it on empties it.
   */
  cancelled: string;
  /**
   * Whether the page may open something outside itself now: once before the first click or key press in it, and once for
   * each after that. Ask it before an address of the page goes to the system's browser.
   */
  mayOpen(): boolean;
  /** The visible part, scaled down when it has more pixels across than `maxWidth`; null when nothing is drawn. */
  capture(options?: { maxWidth?: number }): Promise<{ png: Uint8Array; width: number; height: number } | null>;
  onNavigated(f: (url: string, inPage: boolean) => void): Off;
  onStopped(f: () => void): Off;
  onFailed(f: (e: LoadError) => void): Off;
  onConsole(f: (entry: ConsoleEntry) => void): Off;
  onDestroyed(f: () => void): Off;
}

export interface ConsoleEntry {
  /** "verbose", "info", "warning" or "error". */
  level: string;
  text: string;
  /** The address of the script or file that it is about; empty when unknown. */
  source: string;
  /** From 1; 0 when unknown. */
  line: number;
}

/** A page with a right-click menu: that of a window, or an embedded one. */
export interface MenuPage {
  /** A right click that the page itself did not use. The browser shows no menu of its own. */
  onContextMenu(f: (m: MenuContext) => void): Off;
  /** Shows a menu at a point of the page that was clicked last. */
  showMenu(menu: MenuLine[], at: { x: number; y: number }): Promise<void>;
  /** Runs a menu's edit command. A window passes it on to the page that had the focus before the menu. */
  edit(command: EditCommand): Promise<void>;
  /** Puts another word in the place of `MenuContext.word`. */
  replaceWord(word: string): Promise<void>;
  /** The file of an image that the page shows; null when it cannot be had. Only embedded pages offer this. */
  image?(url: string): Promise<Blob | null>;
}

/** What a right click was on. The point is relative to the page, in pixels that no zoom changes. */
export interface MenuContext {
  x: number;
  y: number;
  link: string;
  image: string;
  selection: string;
  editable: boolean;
  /** The word under the pointer, in a text whose spelling is to be checked. */
  word: string;
  can: { undo: boolean; redo: boolean; cut: boolean; copy: boolean; paste: boolean };
}

// ---- cookie stores ----

export interface Sessions {
  /** One name always gives one object. A name that begins with "persist:" is kept on disk. */
  get(partition: string): Session;
}

export interface Session {
  readonly partition: string;
  /** Added to the user agent of requests and embedded pages. */
  userAgentSuffix: string;
  /** Sends and stores this session's cookies. Follows redirects unless told "manual". */
  fetch(url: string, init?: RequestInit): Promise<Response>;
  cookies(url?: string): Promise<Cookie[]>;
  setCookie(url: string, c: Partial<Cookie> & { name: string; value: string }): Promise<void>;
  onCookieChanged(f: (c: Cookie, removed: boolean) => void): Off;
  /**
   * Saves what `fetch` has answered where the user says; null when the user cancels. The name comes from
   * the server, else from here, else from the address.
   */
  save(response: Response, name?: string): Promise<string | null>;
  /** Downloads of this session: those above and those that embedded pages start. */
  onDownload(f: (d: Download) => void): Off;
  /** Removes cookies at once and everything else that pages stored before the session's next page. */
  clear(): Promise<void>;
}

export interface Cookie {
  name: string;
  value: string;
  domain: string;
  hostOnly: boolean;
  path: string;
  secure: boolean;
  httpOnly: boolean;
  sameSite?: 'lax' | 'strict' | 'none';
  /** Seconds since 1970; missing for a cookie that ends with the session. */
  expires?: number;
}

export interface Download {
  name: string;
  url: string;
  received: number;
  /** 0 when unknown. */
  total: number;
  state: 'running' | 'done' | 'cancelled' | 'failed';
  /** Where the file went, once done. */
  path?: string;
}

// ---- the desktop around it ----

export interface Dialogs {
  /** The position of the pressed button; cancelId when the box is dismissed. */
  message(options: {
    /** The title of the box; the default is the app's name. */
    title?: string;
    kind: 'info' | 'warning' | 'error';
    message: string;
    /** A function says it anew each time the box is shown. */
    detail?: string | (() => Promise<string>);
    buttons: string[];
    /** The button that counts when the box is dismissed; the default is the last. */
    cancelId?: number;
    /**
     * The button that Enter presses; the default is `cancelId`, since a box may come up while the user types. Name another one
     * only where it does no harm when nobody meant it.
     */
    defaultId?: number;
    parent?: AppWindow;
  }): Promise<number>;
  /** Opens the message boxes anew that a click on the app may have hidden behind it. One that has just come up stays. */
  showAgain(): void;
  /** `showHidden` is a wish: the desktop's own chooser may leave that to the user. */
  openFolder(options?: { title?: string; start?: string; showHidden?: boolean; parent?: AppWindow }): Promise<string | null>;
  saveFile(options: { name: string; parent?: AppWindow }): Promise<string | null>;
}

/** Encryption of small texts, with a key that the desktop's keyring holds. */
export interface Secrets {
  /** Null when there is no keyring. */
  encrypt(text: string): Promise<Uint8Array | null>;
  /** Null when there is no keyring, or the bytes were not encrypted with its key. */
  decrypt(bytes: Uint8Array): Promise<string | null>;
}

export interface System {
  /** The caller decides which addresses are safe. False when the desktop has no program that opens them. */
  openExternal(url: string): Promise<boolean>;
  /** `icon` is the file of a picture. */
  notify(options: { title: string; body: string; icon?: string; onClick?: () => void }): void;
  setTheme(theme: 'system' | 'light' | 'dark'): Promise<void>;
  /** Whether dark colours are in effect now, by the choice above or by the desktop's. */
  dark(): Promise<boolean>;
  onDarkChanged(f: (dark: boolean) => void): Off;
  copyText(text: string): Promise<void>;
  /** Takes an image of any type that the browser can show. */
  copyImage(image: Blob): Promise<void>;
  /** The program gets the link as its last argument. The icon, a PNG file, also stands for the app's windows. */
  registerScheme(scheme: string, command: string[], icon: string): Promise<void>;
}
