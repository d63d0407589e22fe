// Counts how often an embedded page may open a window, open an address in the system's browser, or offer a file to save: once
// before the first click or key press in it, and once after each.

export class PageTurns {
  #clicks = 0;
  #isFree = true;
  /** The last click after which the page offered files, and the user's choice for the last of them. */
  #savedClick = 0;
  #lastChoice: Promise<string | null> = Promise.resolve(null);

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

  /**
   * `choose` asks where to save a file. It is called for one file of a click after the other, until the user cancels. The files of
   * the next click do not wait for that, as the open question may be hidden behind the app.
   */
  chooseFile(choose: () => Promise<string | null>): Promise<string | null> {
    const click = this.#clicks;
    const isOneOfSeveral = click > 0 && this.#savedClick === click;
    if (!isOneOfSeveral && !this.takeTurn()) return Promise.resolve(null);
    this.#savedClick = click;
    const chosen = isOneOfSeveral ? this.#lastChoice.then(path => (path === null ? null : choose())) : choose();
    this.#lastChoice = chosen.catch(() => '');
    return chosen;
  }
}
