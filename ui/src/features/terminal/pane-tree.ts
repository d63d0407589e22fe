// How a terminal tab is divided. The tree is stored with the tab.
import { isRecord } from '#contract/values.js';

export const MAIN_PANE = 'main';
const MAX_PANES = 6;

export type SplitDirection = 'right' | 'down';
export interface PaneLeaf {
  type: 'leaf';
  id: string;
  cwd?: string | undefined;
}
export type PaneNode = PaneLeaf | { type: 'split'; id: string; dir: SplitDirection; a: PaneNode; b: PaneNode };

const UNSPLIT: PaneNode = { type: 'leaf', id: MAIN_PANE };

export const paneLeaves = (node: PaneNode): PaneLeaf[] =>
  node.type === 'leaf' ? [node] : [...paneLeaves(node.a), ...paneLeaves(node.b)];

export const canSplitPanes = (tree: PaneNode): boolean => paneLeaves(tree).length < MAX_PANES;

/** Closing a tab ends the terminals of these keys. */
export const paneSessionKey = (tabId: string, paneId: string): string => (paneId === MAIN_PANE ? tabId : `${tabId}::${paneId}`);

function readNode(stored: unknown): PaneNode | undefined {
  if (!isRecord(stored) || typeof stored['id'] !== 'string') return undefined;
  const { type, id, cwd, dir } = stored;
  if (type === 'leaf') return { type, id, ...(typeof cwd === 'string' && { cwd }) };
  const [a, b] = [readNode(stored['a']), readNode(stored['b'])];
  return type === 'split' && (dir === 'right' || dir === 'down') && a && b ? { type, id, dir, a, b } : undefined;
}

/** Only the main pane if the stored tree is missing or invalid. */
export function parsePanes(stored: string | undefined): PaneNode {
  try {
    const tree = readNode(JSON.parse(stored ?? 'null')) ?? UNSPLIT;
    const ids = paneLeaves(tree).map(leaf => leaf.id);
    return ids.includes(MAIN_PANE) && ids.length <= MAX_PANES && new Set(ids).size === ids.length ? tree : UNSPLIT;
  } catch {
    return UNSPLIT;
  }
}

export const serializePanes = (tree: PaneNode): string => JSON.stringify(tree);

/** Puts a new pane to the right of a pane or below it; nothing when the tab is full. */
export function splitPane(
  tree: PaneNode,
  paneId: string,
  dir: SplitDirection,
  cwd: string | undefined,
): { tree: PaneNode; added: string } | undefined {
  if (!canSplitPanes(tree)) return undefined;
  const added = `pane-${crypto.randomUUID().slice(0, 8)}`;
  const divide = (node: PaneNode): PaneNode => {
    if (node.type === 'split') return { ...node, a: divide(node.a), b: divide(node.b) };
    return node.id === paneId ? { type: 'split', id: `split-${added}`, dir, a: node, b: { type: 'leaf', id: added, cwd } } : node;
  };
  return { tree: divide(tree), added };
}

/** The pane's sibling takes the place of their split. */
export function removePane(node: PaneNode, paneId: string): PaneNode {
  if (node.type === 'leaf') return node;
  if (node.a.id === paneId) return node.b;
  if (node.b.id === paneId) return node.a;
  return { ...node, a: removePane(node.a, paneId), b: removePane(node.b, paneId) };
}
