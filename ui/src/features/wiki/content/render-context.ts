import type { Source } from '../../../api/source.js';

/** What every step needs to render the body of a page once. */
export interface WikiRenderContext {
  source: Source;
  /** The page's properties by their keys. */
  vars: ReadonlyMap<string, string>;
  /** True once a newer render has replaced this one. A step checks it after each wait, before it changes anything. */
  cancelled: () => boolean;
  /** Revoked when the render ends. */
  objectUrls: string[];
}

/** All text from a page passes through this function, which never sets it as HTML. */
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

/** Renders the blocks in order, and lets the window paint and handle input in between: a page may have hundreds. */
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
