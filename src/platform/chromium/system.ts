import type { System } from '../platform.js';
import type { Notice } from './desktop.js';
import { needsDarkToolkit, writeLastTheme, type LastTheme, type Theme } from './last-theme.js';
import { desktop } from './this-desktop.js';
import { Signal } from '../../system/signal.js';
import type { PageConnection } from './pipe.js';
import type { ChromiumWindow } from './window.js';
import type { ChromiumWindows } from './windows.js';

const DARK = '(prefers-color-scheme: dark)';

/** Runs in a page, and is sent as text. */
async function copyScript(data: string): Promise<void> {
  const image = new Image();
  image.src = data;
  await image.decode();
  const canvas = new OffscreenCanvas(image.width, image.height);
  canvas.getContext('2d')!.drawImage(image, 0, 0);
  const png = await canvas.convertToBlob();
  await navigator.clipboard.write([new ClipboardItem({ 'image/png': png })]);
}

export class ChromiumSystem implements System {
  #theme: Theme;
  #desktop: LastTheme['desktop'];
  readonly #startedDark: boolean;
  /** Whether dark colors are in effect, as a page last reported; null until one has. */
  #dark: boolean | null = null;
  #darkChanged = new Signal<[boolean]>();
  #notices = new Map<number, () => void>();
  #lastNotice = 0;
  onDarkChanged = this.#darkChanged.on;
  openExternal = desktop.openExternal;
  registerScheme = desktop.registerScheme;

  /** `pages` returns the pages of all windows and those embedded in them. */
  constructor(
    private readonly windows: ChromiumWindows,
    private readonly pages: () => PageConnection[],
    private readonly themeFile: string,
    last: LastTheme,
  ) {
    this.#theme = last.theme;
    this.#desktop = last.desktop;
    this.#startedDark = needsDarkToolkit(last);
  }

  /** A page through which the app reaches the browser. That of any window will do. */
  get #page(): ChromiumWindow {
    const [window] = this.windows.all();
    if (!window) throw new Error('This needs an open window.');
    return window;
  }

  async #run(expression: string): Promise<unknown> {
    return this.#page.page.evaluate(expression, true);
  }

  /** Sets the theme of every page, including those that open later. */
  async setTheme(theme: Theme): Promise<void> {
    const isNew = theme !== this.#theme;
    const desktopIsDark = isNew && this.#theme === 'system' ? this.dark() : null; // asked before the pages get the new theme
    this.#theme = theme;
    await Promise.all(this.pages().map(this.paint));
    if (desktopIsDark) this.#desktop = (await desktopIsDark) ? 'dark' : 'light';
    if (isNew) writeLastTheme(this.themeFile, { theme: this.#theme, desktop: this.#desktop });
  }

  paint = async (page: PageConnection): Promise<void> => {
    const value = this.#theme === 'system' && this.#startedDark ? this.#desktop : this.#theme;
    const features = value === 'system' ? [] : [{ name: 'prefers-color-scheme', value }];
    await page.send('Emulation.setEmulatedMedia', { features }).catch(() => {}); // the page has gone
  };

  async dark(): Promise<boolean> {
    if (this.#theme !== 'system') return this.#theme === 'dark';
    return (await this.#run(`matchMedia('${DARK}').matches`).catch(() => this.#dark)) === true;
  }

  /** Called by the page of each window when its color scheme changes. */
  noteDark(dark: boolean): void {
    if (dark === this.#dark) return;
    this.#dark = dark;
    this.#darkChanged.emit(dark);
  }

  async copyText(text: string): Promise<void> {
    await this.#run(`navigator.clipboard.writeText(${JSON.stringify(text)})`);
  }

  /** Converts the image to PNG, since the clipboard takes nothing else. */
  async copyImage(image: Blob): Promise<void> {
    const data = `data:${image.type};base64,${Buffer.from(await image.arrayBuffer()).toString('base64')}`;
    await this.#run(`(${copyScript.toString()})(${JSON.stringify(data)})`);
  }

  notify = (notice: Notice): void => {
    void desktop
      .notify(notice)
      .then(shown => {
        if (shown) return;
        const id = ++this.#lastNotice;
        if (notice.onClick) this.#notices.set(id, notice.onClick);
        void this.#page.bridge.send({ notice: id, title: notice.title, body: notice.body });
      })
      .catch(() => {}); // there is no window to show it
  };

  noticeClicked(id: number): void {
    this.#notices.get(id)?.();
    this.#notices.delete(id);
  }
}
