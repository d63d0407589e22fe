const KEPT_CHARS = 262_144;
/** Short pieces are joined up to this size, so that typing does not create a list of single letters. */
const CHUNK_CHARS = 16_384;
/** Each change of the size takes a moment to replay, and while a pane's edge is dragged, there are hundreds. */
const REPLAYED_CHUNKS = 100;

/** A sequence that switches private modes on or off, such as `ESC[?1002;1006h`, or `ESC c`, which ends them all. */
// oxlint-disable-next-line no-control-regex
const MODE_SWITCH = /\x1b(?:c|\[\?([\d;]+)([hl]))/g;
/** The modes that programs switch once, at their start: cursor keys, cursor, alternate screen, mouse, focus, bracketed paste. */
const LASTING_MODES = new Set(['1', '25', '47', '1047', '1049', '1000', '1002', '1003', '1004', '1006', '2004']);

interface Chunk {
  text: string;
  /** The size of the terminal for which the text was written. Null if the program had not been told one yet. */
  size: { cols: number; rows: number } | null;
}

/** The end of a terminal's output, for the next view. It is a list, since a single text would be copied for each new piece. */
export class KeptOutput {
  /** The size of the terminal that the program knows. */
  size: Chunk['size'] = null;
  readonly #chunks: Chunk[] = [];
  #length = 0;
  /** The last switch of each mode in the removed output. Without these, an editor would ignore the mouse after a replay. */
  readonly #modes = new Map<string, string>();

  add(text: string): void {
    const last = this.#chunks.at(-1);
    if (last?.size === this.size && last.text.length < CHUNK_CHARS) last.text += text;
    else this.#chunks.push({ text, size: this.size });
    this.#length += text.length;
    while (this.#length - this.#chunks[0]!.text.length >= KEPT_CHARS) this.#drop(this.#chunks.shift()!.text);
  }

  /** The kept text, after the modes that were active where it begins. */
  replay(): Chunk[] {
    const excess = this.#length - KEPT_CHARS;
    if (excess > 0) {
      const first = this.#chunks[0]!;
      this.#drop(first.text.slice(0, excess));
      first.text = first.text.slice(excess);
    }
    const oldest = this.#chunks.slice(0, -REPLAYED_CHUNKS);
    const text = [...this.#modes.values(), ...oldest.map(chunk => chunk.text)].join('');
    return [{ text, size: oldest.at(-1)?.size ?? null }, ...this.#chunks.slice(-REPLAYED_CHUNKS)];
  }

  #drop(text: string): void {
    this.#length -= text.length;
    for (const [, modes, state] of text.matchAll(MODE_SWITCH)) {
      if (!modes) this.#modes.clear();
      for (const mode of modes?.split(';') ?? []) {
        if (!LASTING_MODES.has(mode)) continue;
        this.#modes.delete(mode); // the order matters, since the mouse modes replace each other
        this.#modes.set(mode, `\x1b[?${mode}${state}`);
      }
    }
  }
}
