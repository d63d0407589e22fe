// The loads of a window's page, which has one address for life.
import type { LoadError } from '../platform.js';
import type { Session } from './pipe.js';
import { Signal, next, within } from '../../system/signal.js';

/** A load that gives way to a newer one is followed by that one within this time. */
const NEWER_MS = 300;

export class PageLoads {
  /** Where the browser is about to take the page, for whatever reason; null while it stays. */
  target: string | null = null;
  /** The app itself has asked for the load that is under way. */
  isOwn = false;
  /** A page runs, ours or the one that the browser shows in its place. Else it has crashed. */
  hasPage = false;
  /** The page is there. Else the browser shows what it showed before a failed load, or something of its own. */
  #isShown = false;
  readonly #begun = new Signal();
  readonly loaded = new Signal();
  readonly failed = new Signal<[LoadError]>();

  constructor(
    private readonly page: Session,
    frameId: string,
    private readonly url: string,
  ) {
    let loader = '';
    page.on('Page.frameStartedNavigating', p => {
      if (p.frameId !== frameId) return;
      loader = p.loaderId;
      this.target = p.url;
      this.#begun.emit();
    });
    page.on('Page.frameStoppedLoading', p => {
      if (p.frameId === frameId) this.target = null;
    });
    page.on('Page.frameNavigated', p => {
      if (p.frame.parentId) return;
      this.isOwn = false;
      this.#isShown = this.isHome(p.frame.url);
      this.loaded.emit();
    });
    // On a reload the browser shows our server's "Not found" in place of cancelling the load.
    let missing = '';
    page.on('Network.responseReceived', p => {
      if (p.requestId === loader && p.response.status >= 400) missing = loader;
    });
    page.on('Network.loadingFinished', p => {
      if (p.requestId === missing) this.failed.emit({ name: 'ERR_FILE_NOT_FOUND', aborted: false, url, mainFrame: true });
    });
    page.on('Network.loadingFailed', async p => {
      if (p.requestId !== loader) return;
      if (this.target !== null && !this.isHome(this.target)) {
        // After a crash the browser offers a link for help. It opens in another window, and leaves this one empty.
        if (!this.hasPage) await this.reload().catch(() => {});
        return;
      }
      this.#isShown = false;
      // The browser also cancels the load of a page that our server doesn't have. A newer load begins at once.
      const aborted = p.canceled === true && (await within(NEWER_MS, next(this.#begun), 'none')) !== 'none';
      if (!aborted) this.isOwn = false;
      this.failed.emit({ name: p.errorText.replace('net::', ''), aborted, url, mainFrame: true });
    });
  }

  isHome = (url: string): boolean => url.split('#', 1)[0] === this.url;

  async reload(fresh = false): Promise<void> {
    this.isOwn = true;
    if (this.#isShown && this.hasPage) await this.page.send('Page.reload', { ignoreCache: fresh });
    else await this.page.send('Page.navigate', { url: this.url });
  }
}
