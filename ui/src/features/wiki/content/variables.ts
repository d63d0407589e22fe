import { element } from './render-context.js';

const VARIABLE = /\{\{\s*([\p{L}\p{N}_.-]+)\s*\}\}/gu;

function pendingVariable(written: string, name: string): HTMLElement {
  const pending = element('span', 'wkd-tvar-pending', written);
  pending.title = `Not filled in yet: add a page property named "${name}".`;
  return pending;
}

function filled(text: string, vars: ReadonlyMap<string, string>): DocumentFragment {
  const parts = document.createDocumentFragment();
  let done = 0;
  for (const { 0: written, 1: name = '', index } of text.matchAll(VARIABLE)) {
    parts.append(text.slice(done, index), vars.get(name) || pendingVariable(written, name));
    done = index + written.length;
  }
  parts.append(text.slice(done));
  return parts;
}

/** Puts the page's properties in place of `{{ name }}`, except in code. */
export function fillPageVariables(container: HTMLElement, vars: ReadonlyMap<string, string>): void {
  const walker = document.createTreeWalker(container, NodeFilter.SHOW_TEXT);
  const texts: Text[] = [];
  while (walker.nextNode()) {
    const text = walker.currentNode as Text;
    if (text.data.includes('{{') && !text.parentElement?.closest('pre, code')) texts.push(text);
  }
  for (const text of texts) text.replaceWith(filled(text.data, vars));
}
