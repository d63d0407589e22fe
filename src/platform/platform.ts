// What the app asks of the desktop: windows, web pages embedded in them, cookies, dialogs, notifications.
// The folder chromium/ implements these types. The app itself imports it only where it starts, in src/main/index.ts.
import type { PageConversion } from '../contract/channel.js';
import type { Off } from '../system/signal.js';

/** What each `on…` returns: call it to remove the listener. */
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
  /** The web pages that are embedded in windows. */
  views: Views;
  /** The cookie stores. */
  cookieStores: CookieStores;
  dialogs: Dialogs;
  system: System;
  secrets: Secrets;
}

export interface App {
  readonly dataDir: string;
  readonly logDir: string;
  /**
   * Starts the browser that draws the windows. Fails with a sentence for the user. Returns null when this process should exit:
   * the app runs already and has received our arguments, or it runs on another computer with the same home folder and the user
   * has chosen not to open it here too.
   *
   * `meanwhile` runs while the browser starts, which is the time to load slow code. It returns the page of the first window,
   * such as "/index.html", so that this page begins to load before `windows.open` is called.
   */
  start(meanwhile?: () => Promise<string>): Promise<Platform | null>;
  /** Prints the sentence, and shows it in a box of the desktop when there is no terminal to read it in. */
  sayWhyNotStarted(message: string): Promise<void>;
  /**
   * Starts the app once more. The app provides this function. The platform calls it when this process exits, if the browser has
   * crashed and the user has chosen to start again.
   */
  startAgain: () => void;
  /** The user has started the app once more, with these arguments, such as a link. The first listener also gets earlier ones. */
  onSecondInstance(f: (argv: string[]) => void): Off;
  /** The last window has closed. */
  onWindowsClosed(f: () => void): Off;
  /** A listener that returns false keeps the app running. */
  onBeforeQuit(f: () => boolean | Promise<boolean>): Off;
  /** The app will quit, and waits for the listener to finish. */
  onWillQuit(f: () => void | Promise<void>): Off;
  /** `force` quits without asking `onBeforeQuit`. `failed` gives the process another exit code than 0. */
  quit(options?: { force?: boolean; failed?: boolean }): Promise<void>;
  /** The computer has woken up from sleep. */
  onWake(f: () => void): Off;
  /** A page has crashed. `window` is null if it was an embedded one. */
  onPageGone(f: (page: { window: AppWindow | null; url: string; reason: string; exitCode: number }) => void): Off;
  /** Another process of the browser has crashed: the one for graphics, or the browser itself, with which the app ends. */
  onChildGone(f: (child: { type: string; reason: string; exitCode: number | null }) => void): Off;
  /** The page of a window has stopped responding. Called with its address, and not again before it has responded. */
  onUnresponsive(f: (url: string) => void): Off;
  /**
   * Answers requests of our pages for a path such as "/photo"; null means "not found". Other programs on this machine can read
   * the UI's files, but not this. Call it before the first window opens.
   */
  serve(path: string, f: (query: URLSearchParams) => Promise<Served | null>): void;
  /** Like `serve`, for a script that may be long. `f` runs for each page that loads the script, which is never cached. */
  serveScript(path: string, f: () => string): void;
}
export interface Served {
  type: string;
  body: Uint8Array;
}

// ---- the page bridge: an object such as `window.qv`, by which the page of a window talks to the main process ----

export interface PageBridge {
  readonly name: string;
  readonly members: BridgeMembers;
}
/** The object's functions by their names. A nested record becomes a nested object. */
export type BridgeMembers = { readonly [member: string]: BridgeMember | BridgeMembers };
export interface BridgeMember {
  /** "invoke" returns what the channel's handler does, "send" returns nothing, "subscribe" adds a listener for `AppWindow.push`. */
  readonly kind: 'invoke' | 'send' | 'subscribe';
  readonly channel: string;
  /** For an "invoke", one conversion for each argument. */
  readonly args?: readonly PageConversion[];
}

/**
 * Receives what pages send. A page reaches only the channels that its own bridge names, and only from its main frame; everything
 * else fails with "Forbidden". The arguments are untrusted: convert them.
 */
export interface Channels {
  /** For "invoke": the page gets what `f` returns. */
  handle(channel: string, f: (from: AppWindow, ...args: unknown[]) => unknown): Off;
  /** For "send". */
  on(channel: string, f: (from: AppWindow, ...args: unknown[]) => void): Off;
}

// ---- menus ----

/** An item, or null for a separator. */
export type MenuLine = MenuItem | null;
export interface MenuItem {
  label: string;
  /** The item's keyboard shortcut, such as "Ctrl+Shift+R". */
  keys?: string;
  checked?: boolean;
  disabled?: boolean;
  /** Runs once the menu has closed and the focus is back where it was. */
  click?: () => unknown;
  /** A submenu, in place of `click`. */
  menu?: MenuLine[];
}

export type EditCommand = 'undo' | 'redo' | 'cut' | 'copy' | 'paste' | 'pasteAndMatchStyle' | 'delete' | 'selectAll';

/** A page with a right-click menu: that of a window, or an embedded one. */
export interface MenuPage {
  /** The user has right-clicked where the page has no menu of its own. The browser shows none either. */
  onContextMenu(f: (on: MenuContext) => void): Off;
  /** Shows a menu at a point of this page, which must have the focus, as it has after a right click. */
  showMenu(menu: MenuLine[], at: { x: number; y: number }): Promise<void>;
  /** Runs the command in this page. A window passes it on to the page that had the focus before its menu opened. */
  edit(command: EditCommand): Promise<void>;
  /** Replaces `MenuContext.word`. */
  replaceWord(word: string): Promise<void>;
  /** The file of an image in the page; null when it cannot be loaded. Only embedded pages have this. */
  image?(url: string): Promise<Blob | null>;
}

/** What a right click was on. `link` and `image` are addresses. All texts are empty where there is nothing of the kind. */
export interface MenuContext {
  /** The point in the page, in pixels that no zoom changes. */
  x: number;
  y: number;
  link: string;
  image: string;
  selection: string;
  editable: boolean;
  /** The word under the pointer, if its spelling is to be checked. */
  word: string;
  can: { undo: boolean; redo: boolean; cut: boolean; copy: boolean; paste: boolean };
}

// ---- windows ----

export interface Windows {
  /**
   * Set by the app: returns the current menu of a window. It opens by Alt, by F10, or by a click on the page's element with the
   * attribute "data-app-menu". The keyboard shortcuts of its items always work.
   */
  menu: (of: AppWindow) => MenuLine[];
  /** Called before the page of a new window runs. */
  onOpening(f: (window: AppWindow) => void): Off;
  /** Resolves once `push` reaches the page. Messages that the page has sent until then are delivered afterwards. */
  open(options: WindowOptions): Promise<AppWindow>;
  all(): AppWindow[];
  /** The area of each screen that is free for windows. */
  workAreas(): Promise<Rect[]>;
}

export interface WindowOptions {
  /** A path of the UI, such as "/index.html". For PDFs, the page has a frame at `PDF_FRAME_ORIGIN` of contract/view.ts. */
  page: string;
  bridge?: PageBridge;
  bounds?: Partial<Rect>;
  maximized?: boolean;
  minSize?: { width: number; height: number };
  /** The window lies over this one and closes with it. */
  parent?: AppWindow;
  /**
   * Called when the page embeds a web page by <qv-view>, before anything loads there. Returns how to set that up, or null to
   * refuse it. Without this function, all are refused.
   */
  attach?(asked: { partition: string; url: string }): ViewSetup | null;
}

export interface AppWindow extends MenuPage {
  readonly id: number;
  readonly closed: boolean;
  readonly focused: boolean;
  /** Resolves once the page's listeners have run. A fast sender has to wait for that, or it floods the page. */
  push(channel: string, payload: unknown): Promise<void>;
  /** `bounds` are those of the window when it is neither maximised nor minimised. */
  state(): Promise<{ bounds: Rect; maximized: boolean; minimized: boolean }>;
  setBounds(bounds: Partial<Rect>): Promise<void>;
  /** Brings the window to the front, also when it is minimised. */
  focus(): Promise<void>;
  minimize(): Promise<void>;
  /** `fresh` ignores the browser's cache. */
  reload(options?: { fresh?: boolean }): Promise<void>;
  /** Makes everything in the window larger or smaller by one step, or gives it its actual size again. */
  zoom(step: ZoomStep): Promise<void>;
  toggleFullScreen(): Promise<void>;
  toggleDevTools(): Promise<void>;
  /** Shows a fraction from 0 to 1 in the window's title, and on the taskbar where the desktop can; null removes it. */
  setProgress(done: number | null): void;

  /** Closes the window as its own button does, unless a listener of `onClosing` objects. Each call asks them again. */
  close(): Promise<void>;
  /** Closes the window without asking. */
  destroy(): Promise<void>;
  /** A listener that returns false keeps the window open. */
  onClosing(f: () => boolean | Promise<boolean>): Off;
  onClosed(f: () => void): Off;
  /**
   * The page has crashed, was closed or is loaded again, so all that it held in memory is lost. Called before a new page can send
   * anything.
   */
  onPageEnded(f: () => void): Off;
  onBoundsChanged(f: () => void): Off;
  /** The user has followed a link, or the page has called window.open. Nothing opens unless the listener opens it. */
  onLink(f: (url: string) => void): Off;
  onLoadFailed(f: (e: LoadError) => void): Off;
}

export type ZoomStep = 'in' | 'out' | 'actual';

export interface LoadError {
  /** Such as "ERR_CONNECTION_REFUSED". */
  name: string;
  /** The load was given up for a newer one, or the app has refused it. */
  aborted: boolean;
  url: string;
  mainFrame: boolean;
}

// ---- cookie stores ----

export interface CookieStores {
  /** The cookie store of this name, always the same object. It is kept on disk if its name begins with "persist:". */
  get(partition: string): CookieStore;
}

/** The cookies that the main process shares with the embedded pages of one partition. */
export interface CookieStore {
  readonly partition: string;
  /** Added to the user agent of requests and embedded pages. */
  userAgentSuffix: string;
  /** The usual `fetch`, which here sends and stores cookies. */
  fetch(url: string, init?: RequestInit): Promise<Response>;
  cookies(url?: string): Promise<Cookie[]>;
  setCookie(url: string, cookie: Partial<Cookie> & { name: string; value: string }): Promise<void>;
  onCookieChanged(f: (cookie: Cookie, removed: boolean) => void): Off;
  /**
   * Asks the user where to save a response of `fetch`, and returns the path of the file; null when the user cancels. The file's
   * name is the one that the server gives, else `name`, else the end of the address.
   */
  save(response: Response, name?: string): Promise<string | null>;
  /** Called whenever a download makes progress, be it one of `save` or of an embedded page. */
  onDownload(f: (download: Download) => void): Off;
  /** Removes the cookies at once. Pages that open later also find nothing else that earlier ones have stored. */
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
  received: number;
  /** 0 when unknown. */
  total: number;
  state: 'running' | 'done' | 'cancelled' | 'failed';
}

// ---- views: web pages that the page of a window embeds by <qv-view>, the element of contract/view.ts ----

export interface Views {
  /** Called before the first page of a new view loads. */
  onOpening(f: (view: View) => void): Off;
  get(id: number): View | undefined;
  in(window: AppWindow): View[];
  all(): View[];
}

export interface ViewSetup {
  /** The name of the view's cookie store. */
  partition: string;
  guard: ViewGuard;
  /** Read-only global variables of the page. */
  globals?: Record<string, unknown>;
  /** The same for the pop-ups of the page. */
  popupGlobals?: Record<string, unknown>;
  /**
   * Called when the user is about to leave a page that has asked to be kept, as a page does while a text in it is not saved.
   * False keeps the page. Without this function, every page may be left.
   */
  mayLeave?(view: View): Promise<boolean>;
  /** Called with the view, and with those of its pop-ups, before their first request is sent. */
  attached?(view: View): void;
}

/** Decides what a page and its pop-ups may do. */
export interface ViewGuard {
  /**
   * Called before the view goes to another address, because its page wants to ("page") or a server redirects it ("redirect").
   * False cancels the request. Where the app itself loads an address, only the redirects are checked.
   */
  navigate(url: string, how: 'page' | 'redirect', view: View): boolean;
  /**
   * Called when the page opens a window, by window.open or a link, if `View.mayOpen` allows it. Returns the page of the UI that
   * is to frame the pop-up, or null for no pop-up. The pop-up loads the address by itself, so it cannot reach the page that
   * opened it. It closes with the window of that page.
   */
  open(url: string, view: View): string | null;
  /** Whether pages of this origin may have a permission, such as "fullscreen". Without this function, they get none. */
  permission?(name: string, origin: string): boolean;
}

export interface View extends MenuPage {
  /** No id is used twice in a run. */
  readonly id: number;
  /** The window in which the view lies. */
  readonly window: AppWindow;
  readonly cookieStore: CookieStore;
  readonly destroyed: boolean;
  readonly url: string;
  readonly title: string;
  readonly loading: boolean;
  /** What could not be loaded and why, while the browser shows its error page there. */
  readonly failure: Pick<LoadError, 'url' | 'name'> | null;
  /** The user has clicked or typed in the page, or has taken the view to another one. */
  readonly touched: boolean;
  /** Resolves when the page has loaded; fails with the reason, such as "ERR_CONNECTION_REFUSED". */
  load(url: string): Promise<void>;
  reload(): Promise<void>;
  /** Asks `ViewSetup.mayLeave` if the page wants to be kept. */
  mayClose(): Promise<boolean>;
  /** Whether there is a page to go back (-1) or forward (1) to. */
  canGo(step: -1 | 1): boolean;
  /** Resolves as `load` does; does nothing where there is no such page. */
  go(step: -1 | 1): Promise<void>;
  /** Runs an expression in the page and returns its value, or that of its promise. Never resolves if the page hangs. */
  run(
    expression: string,
    options?: {
      /**
       * The user has asked for this, and can answer the page's questions. Without it, every dialog of the page is cancelled that
       * is open or opens while the expression runs.
       */
      gesture?: boolean;
      /** Counts as a click in the page, for `mayOpen` and `cancelledDialog`; the default is `gesture`. */
      click?: boolean;
    },
  ): Promise<unknown>;
  /**
   * The text of the page's last dialog if that was cancelled, else empty. `run` empties it before a click, and the caller after
   * reading it.
   */
  cancelledDialog: string;
  /**
   * Whether the page may now open something outside itself, such as a link in the system's browser. It may do so once, and once
   * more after each click or key press in it. Call this only right before you open something, since the call uses up that right.
   */
  mayOpen(): boolean;
  /** A picture of the visible part, at most `maxWidth` pixels wide; null when nothing is drawn. */
  capture(options?: { maxWidth?: number }): Promise<{ png: Uint8Array; width: number; height: number } | null>;
  /** `inPage` is true when the address has changed without a load. */
  onNavigated(f: (url: string, inPage: boolean) => void): Off;
  /** A load has ended, successfully or not. */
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

// ---- the desktop around the windows ----

export interface Dialogs {
  /** Returns the index of the pressed button. */
  message(options: {
    /** The title of the box; the default is the app's name. */
    title?: string;
    kind: 'info' | 'warning' | 'error';
    message: string;
    /** A function is called each time the box is shown: see `showAgain`. */
    detail?: string | (() => Promise<string>);
    buttons: string[];
    /** The button that counts when the user closes the box in another way; the default is the last. */
    cancelId?: number;
    /**
     * The button that Enter presses. The default is `cancelId`, since the box may open while the user types; choose another one
     * only if it does no harm when pressed by accident.
     */
    defaultId?: number;
    parent?: AppWindow;
  }): Promise<number>;
  /** Shows the open message boxes once more, or those of one window, as a click on the app may have hidden them behind it. */
  showAgain(parent?: AppWindow): void;
  /** `showHidden` has no effect where the desktop's own dialog leaves that to the user. */
  openFolder(options?: { title?: string; start?: string; showHidden?: boolean; parent?: AppWindow }): Promise<string | null>;
  /** Returns the path that the user has chosen; writes nothing. */
  saveFile(options: { name: string; parent?: AppWindow }): Promise<string | null>;
}

/** Encrypts short texts, with a key that the desktop's keyring holds. */
export interface Secrets {
  /** Null when there is no keyring. */
  encrypt(text: string): Promise<Uint8Array | null>;
  /** Null when there is no keyring, or the bytes were not encrypted with its key. */
  decrypt(bytes: Uint8Array): Promise<string | null>;
}

export interface System {
  /** Opens any address, so the caller has to check that it is safe. False when the desktop has no program for it. */
  openExternal(url: string): Promise<boolean>;
  /** `icon` is the path of a picture. */
  notify(options: { title: string; body: string; icon?: string; onClick?: () => void }): void;
  setTheme(theme: 'system' | 'light' | 'dark'): Promise<void>;
  /** Whether the app is dark now, by its own theme or by the desktop's. */
  dark(): Promise<boolean>;
  onDarkChanged(f: (dark: boolean) => void): Off;
  copyText(text: string): Promise<void>;
  /** Takes an image of any type that the browser can show. */
  copyImage(image: Blob): Promise<void>;
  /**
   * Has the desktop open links of this scheme with `command`, to which it adds the link. `icon` is the path of a PNG file, which
   * the desktop also shows for the app's windows.
   */
  registerScheme(scheme: string, command: string[], icon: string): Promise<void>;
}
