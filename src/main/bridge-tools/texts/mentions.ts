// Mentions of people. Agents see only their names, so where they write one of these again, it becomes the same mention.
import type { Element, Leaf } from './html-leaves.js';

export const isMention = ({ start }: Element) => /mention/i.test(start);

/** The mentions in a text, each as its leaves. */
export function mentionsIn(leaves: readonly Leaf[]): Leaf[][] {
  const mentions = new Map<Element, Leaf[]>();
  for (const leaf of leaves) {
    const at = leaf.path.findIndex(isMention);
    if (at < 0) continue;
    const inside = { ...leaf, path: leaf.path.slice(at) };
    if (!mentions.get(leaf.path[at]!)?.push(inside)) mentions.set(leaf.path[at]!, [inside]);
  }
  return [...mentions.values()];
}

/** Makes a mention of each name in `leaves` that was one before. */
export function withMentions(leaves: Leaf[], mentions: readonly Leaf[][]): Leaf[] {
  const all: Leaf[] = [];
  for (let at = 0; at < leaves.length;) {
    const leaf = leaves[at]!;
    const mention = mentions.find(names => names.every(({ text }, nth) => text === leaves[at + nth]?.text));
    all.push(...(mention?.map(name => ({ ...name, path: [...leaf.path, ...name.path] })) ?? [leaf]));
    at += mention?.length ?? 1;
  }
  return all;
}
