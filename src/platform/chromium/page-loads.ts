// Watches the loads of a window's page, which keeps one address for as long as the window is open.
import type { LoadError } from '../platform.js';
import type { PageConnection } from './pipe.js';
import { Signal, next, within } from '../../system/signal.js';

/** If a load was given up for a newer one, that one begins within this time. */
const NEWER_MS = 300;

export class PageLoads {
  /** Where the browser is about to take the page, for whatever reason; null while it stays. */
  target: string | null = null;
  /** The app itself has asked for the load that is under way. */
  isOwn = false;
  /** Some page is there: ours, or what the browser shows in its place. False after a crash. */
  hasPage = false;
  /** Our page is there. False when a load has failed: then the browser shows the earlier page or an error. */
  #isShown = false;
  readonly #begun = new Signal();
  readonly loaded = new Signal();
  readonly failed = new Signal<[LoadError]>();

  constructor(
    private readonly page: PageConnection,
    frameId: string,
    private readonly url: string,
  ) {
    let loader = '';
    page.on('Page.frameStartedNavigating', event => {
      if (event.frameId !== frameId) return;
      loader = event.loaderId;
      this.target = event.url;
      this.#begun.emit();
    });
    page.on('Page.frameStoppedLoading', event => {
      if (event.frameId === frameId) this.target = null;
    });
    page.on('Page.frameNavigated', event => {
      if (event.frame.parentId) return;
      this.isOwn = false;
      this.#isShown = this.isHome(event.frame.url);
      this.loaded.emit();
    });
    // On a reload, the browser shows our server's "Not found" and reports no failed load.
    let missing = '';
    page.on('Network.responseReceived', event => {
      if (event.requestId === loader && event.response.status >= 400) missing = loader;
    });
    page.on('Network.loadingFinished', event => {
      if (event.requestId === missing) this.failed.emit({ name: 'ERR_FILE_NOT_FOUND', aborted: false, url, mainFrame: true });
    });
    page.on('Network.loadingFailed', async event => {
      if (event.requestId !== loader) return;
      if (this.target !== null && !this.isHome(this.target)) {
        // After a crash, the browser offers a link for help. It opens in another window, and leaves this one empty.
        if (!this.hasPage) await this.reload().catch(() => {});
        return;
      }
      this.#isShown = false;
      // A load is also cancelled when our server does not have the page. It gave way to a newer load only if that begins at once.
      const aborted = event.canceled === true && (await within(NEWER_MS, next(this.#begun), 'none')) !== 'none';
      if (!aborted) this.isOwn = false;
      this.failed.emit({ name: event.errorText.replace('net::', ''), aborted, url, mainFrame: true });
    });
  }

  isHome = (url: string): boolean => url.split('#', 1)[0] === this.url;

  async reload(fresh = false): Promise<void> {
    this.isOwn = true;
    if (this.#isShown && this.hasPage) await this.page.send('Page.reload', { ignoreCache: fresh });
    else await this.page.send('Page.navigate', { url: this.url });
  }
}
