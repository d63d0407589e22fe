import type { AppWindow } from '../../platform/platform.js';

/** A window of which the app has at most one. */
export class OneWindow {
  #opening: Promise<AppWindow> | null = null;
  #window: AppWindow | null = null;

  /** Null if there is none or it is still being opened. A closed window is never returned, even before this class learns of its end. */
  get = (): AppWindow | null => (this.#window?.closed ? null : this.#window);

  /** Brings the window to the front, or creates it. */
  async open(make: () => Promise<AppWindow>): Promise<AppWindow> {
    if (this.#opening) {
      const open = await this.#opening;
      await open.focus();
      return open;
    }
    const opening = make();
    this.#opening = opening;
    const forget = () => {
      if (this.#opening === opening) this.#opening = this.#window = null;
    };
    try {
      const made = await opening;
      this.#window = made;
      made.onClosed(forget);
      if (made.closed) forget(); // it was closed while it was being opened
      return made;
    } catch (e) {
      forget();
      throw e;
    }
  }

  /** Closes the window without asking, even if it is still being opened. */
  async destroy(): Promise<void> {
    const open = await this.#opening?.catch(() => null);
    await open?.destroy();
  }
}
