import type { Source } from '../../../api/source.js';

/** One showing of a page's body, as each of its steps gets it. */
export interface WikiRenderContext {
  source: Source;
  /** The page's properties by their keys. */
  vars: ReadonlyMap<string, string>;
  /** True once another render has taken this one's place. A step asks after each wait, before it changes anything. */
  cancelled: () => boolean;
  /** Revoked when the render ends. */
  objectUrls: string[];
}

/** What a page says is only ever set as text, through this function. */
export function element<Tag extends keyof HTMLElementTagNameMap>(tag: Tag, className: string, text = '') {
  const made = document.createElement(tag);
  made.className = className;
  made.textContent = text;
  return made;
}

export const blocksIn = (container: Element, selector: string) => [...container.querySelectorAll<HTMLElement>(selector)];

/** Formulas and diagrams keep their text URI-encoded in an attribute. Empty when it is missing or broken. */
export function decodedSource(encoded = ''): string {
  try {
    return decodeURIComponent(encoded);
  } catch {
    return '';
  }
}

const SLICE_MS = 10;

/** Works through blocks in order, and lets the window paint and take input in between: a page may hold hundreds. */
export async function oneByOne<Block>(
  blocks: readonly Block[],
  { cancelled }: WikiRenderContext,
  render: (block: Block) => unknown,
): Promise<void> {
  let sliceStart = performance.now();
  for (const block of blocks) {
    if (performance.now() - sliceStart > SLICE_MS) {
      await new Promise(resume => setTimeout(resume));
      sliceStart = performance.now();
    }
    if (cancelled()) return;
    await render(block);
  }
}
