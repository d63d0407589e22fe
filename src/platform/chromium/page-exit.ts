// Decides whether an embedded page may be left. If the page asks to be kept, as while it has unsaved text, the user decides.
import { within } from '../../system/signal.js';

/** The browser may need this long to ask the page. A shorter wait could lose the user's text. */
const TRIAL_MS = 10_000;

export class PageExit {
  /** The page has asked to be kept. The browser would leave it anyway, so the request for the next page waits for the user. */
  #wantsToStay = false;
  /** The user's decision about that, while the question is open. */
  #leaving: Promise<boolean> | null = null;
  /** The pending result of `mayClose`. */
  #closing: Promise<boolean> | null = null;
  /** The load under way began only to make the browser ask the page whether it wants to be kept. It has to be cancelled. */
  isTrial = false;

  constructor(
    /** Asks the user. Without it, the page cannot ask to be kept. */
    private readonly ask: (() => Promise<boolean>) | undefined,
    /** Brings an open question back in front, as a click on the app may have hidden it. */
    private readonly askAgain: () => void,
    /** Ends whatever keeps the page from loading another one. */
    private readonly unblock: () => Promise<void>,
    /** Begins to load the page's own address. */
    private readonly load: () => Promise<unknown>,
  ) {}

  pageAsksToStay(): void {
    this.#wantsToStay = this.ask !== undefined;
  }

  /** The next page was refused, so this one stays without a question. */
  pageStays(): void {
    this.#wantsToStay = false;
  }

  async mayLeave(): Promise<boolean> {
    if (!this.#wantsToStay && !this.#leaving) return true;
    this.#wantsToStay = false;
    this.#leaving ??= this.ask!().finally(() => (this.#leaving = null));
    return this.#leaving.catch(() => false);
  }

  /**
   * Whether the user is being asked already. If so, the question comes back in front. Only for what the user does, as a page may
   * try to leave by itself every few seconds.
   */
  isAsking(): boolean {
    const isOpen = Boolean(this.#closing ?? this.#leaving);
    if (isOpen) this.askAgain();
    return isOpen;
  }

  /** All calls share one question, as when Ctrl+W is pressed again and again. */
  mayClose(): Promise<boolean> {
    this.isAsking();
    return (this.#closing ??= this.#tryToLeave().finally(() => (this.#closing = null)));
  }

  async #tryToLeave(): Promise<boolean> {
    if (!this.ask) return true;
    await this.unblock();
    this.isTrial = true;
    const tried = this.load().catch(() => null);
    await within(TRIAL_MS, tried, null);
    this.isTrial = false;
    return this.mayLeave();
  }
}
