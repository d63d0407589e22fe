const KEPT_CHARS = 262_144;
/** Short pieces are joined up to this size, so that typing does not create a list of single letters. */
const CHUNK_CHARS = 16_384;

/** A sequence that switches private modes on or off, such as `ESC[?1002;1006h`. */
// oxlint-disable-next-line no-control-regex
const MODE_SWITCH = /\x1b\[\?([\d;]+)([hl])/g;
/** The modes that programs switch once, at their start: cursor keys, cursor, alternate screen, mouse, focus, bracketed paste. */
const LASTING_MODES = new Set(['1', '25', '47', '1047', '1049', '1000', '1002', '1003', '1004', '1006', '2004']);

/** The end of a terminal's output, for the next view. It is a list, since a single text would be copied for each new piece. */
export class KeptOutput {
  readonly #chunks: string[] = [];
  #length = 0;
  /** The last switch of each mode in the removed output. Without these, an editor would ignore the mouse after a replay. */
  readonly #modes = new Map<string, string>();

  add(text: string): void {
    const last = this.#chunks.at(-1);
    if (last !== undefined && last.length < CHUNK_CHARS) this.#chunks[this.#chunks.length - 1] = last + text;
    else this.#chunks.push(text);
    this.#length += text.length;
    while (this.#length - this.#chunks[0]!.length >= KEPT_CHARS) this.#drop(this.#chunks.shift()!);
  }

  /** The kept text, after the modes that were active where it begins. */
  replay(): string {
    const excess = this.#length - KEPT_CHARS;
    if (excess > 0) {
      const first = this.#chunks[0]!;
      this.#chunks[0] = first.slice(excess);
      this.#drop(first.slice(0, excess));
    }
    return [...this.#modes.values(), ...this.#chunks].join('');
  }

  #drop(text: string): void {
    this.#length -= text.length;
    for (const [, modes, state] of text.matchAll(MODE_SWITCH)) {
      for (const mode of modes!.split(';')) {
        if (!LASTING_MODES.has(mode)) continue;
        this.#modes.delete(mode); // the order matters, since the mouse modes replace each other
        this.#modes.set(mode, `\x1b[?${mode}${state}`);
      }
    }
  }
}
