// Counts how often an embedded page may open a window, open an address in the system's browser, or offer a file to save: once
// before the first click or key press in it, and once after each.

export class PageTurns {
  #clicks = 0;
  #isFree = true;
  #files: Promise<unknown> = Promise.resolve();
  /** The last click after which the page offered files, and the last one after which the user cancelled one of them. */
  #savedClick = 0;
  #cancelledClick = 0;

  noteClick(): void {
    this.#clicks++;
    this.#isFree = true;
  }

  /** The app itself has loaded a page, because the user or an agent wanted it. */
  renew(): void {
    this.#isFree = true;
  }

  takeTurn(): boolean {
    const isFree = this.#isFree;
    this.#isFree = false;
    return isFree;
  }

  /** `choose` asks where to save a file. It is called for one file of a click after the other, until the user cancels. */
  chooseFile(choose: () => Promise<string | null>): Promise<string | null> {
    const click = this.#clicks;
    const isOneOfSeveral = click > 0 && this.#savedClick === click;
    if (!isOneOfSeveral && !this.takeTurn()) return Promise.resolve(null);
    this.#savedClick = click;
    const chosen = this.#files.then(async () => {
      if (click > 0 && this.#cancelledClick === click) return null;
      const path = await choose();
      if (path === null) this.#cancelledClick = click;
      return path;
    });
    this.#files = chosen.catch(() => {});
    return chosen;
  }
}
