// How often an embedded page may come to its user with a window, an address for the system's browser or a file to save:
// once before the first click or key press in it, and once for each after that.

export class PageTurns {
  #clicks = 0;
  #isFree = true;
  #files: Promise<unknown> = Promise.resolve();
  /** The click that has begun to hand out files, and the one whose further files the user does not want. */
  #savedClick = 0;
  #cancelledClick = 0;

  noteClick(): void {
    this.#clicks++;
    this.#isFree = true;
  }

  /** The app has taken the page somewhere, as the user or an agent wanted. */
  renew(): void {
    this.#isFree = true;
  }

  take(): boolean {
    const isFree = this.#isFree;
    this.#isFree = false;
    return isFree;
  }

  /** `choose` asks where to save a file. The files that one click hands out are asked for one after another. */
  chooseFile(choose: () => Promise<string | null>): Promise<string | null> {
    const click = this.#clicks;
    const isOneOfSeveral = click > 0 && this.#savedClick === click;
    if (!isOneOfSeveral && !this.take()) return Promise.resolve(null);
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
