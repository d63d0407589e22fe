import type { AppWindow } from '../../platform/platform.js';

/** A window that the app has once at most. */
export class OneWindow {
  #opening: Promise<AppWindow> | null = null;
  #window: AppWindow | null = null;

  /** The window; null while there is none or it is still being opened. Others may hear of its end, and ask here, before this class does. */
  get = (): AppWindow | null => (this.#window?.closed ? null : this.#window);

  /** Brings the open one forward, or makes it. */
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
      if (made.closed) forget(); // it was closed while it opened
      return made;
    } catch (e) {
      forget();
      throw e;
    }
  }

  /** Closes the window without asking, also one that is still being opened. */
  async destroy(): Promise<void> {
    const open = await this.#opening?.catch(() => null);
    await open?.destroy();
  }
}
