/*
 * Turns a pane tree into nested, resizable splits: it calls itself for both sides of a split until
 * it reaches a leaf, which the caller's `renderPane` draws.
 */
import type { ReactNode } from 'react';
import { Split, SplitHandle, SplitPane } from '../../kit/split.js';
import type { PaneLeaf, PaneNode } from './pane-tree.js';

const PANE_MIN_SIZE = '15%';

/** The panes of a tree, with a handle to drag between each two. */
export function PaneLayout({ node, renderPane }: { node: PaneNode; renderPane: (leaf: PaneLeaf) => ReactNode }): ReactNode {
  if (node.type === 'leaf') return renderPane(node);
  const part = (side: 'a' | 'b') => (
    <SplitPane id={`${node.id}-${side}`} minSize={PANE_MIN_SIZE}>
      <PaneLayout node={node[side]} renderPane={renderPane} />
    </SplitPane>
  );
  // Keyed by node, so a different split in the same place is built anew instead of taking over
  // this one's state.
  return (
    <Split key={node.id} orientation={node.dir === 'right' ? 'horizontal' : 'vertical'}>
      {part('a')}
      <SplitHandle />
      {part('b')}
    </Split>
  );
}
