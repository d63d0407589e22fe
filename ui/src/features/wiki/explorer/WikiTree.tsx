import type { KeyboardEvent } from 'react';
import { ChevronRight } from 'lucide-react';
import type { WikiNode } from '../../../api/wiki-records.js';
import { cx } from '../../../kit/cx.js';
import { NavRow } from '../../../kit/list.js';
import { Skeleton } from '../../../kit/skeleton.js';
import { NodeIcon } from '../NodeIcon.js';
import { nodeKey, type WikiTreeState } from './use-wiki-tree.js';

const INDENT_PX = 14;
/** The levels below are indented less, or their titles would have no room. */
const FULLY_INDENTED = 5;
const DEEP_INDENT_PX = 3;
/** The width of the toggle, which lies over the start of its row. */
const TOGGLE_PX = 24;

interface WikiTreeProps {
  nodes: readonly WikiNode[];
  tree: WikiTreeState;
  onOpen: (node: WikiNode) => void;
  depth?: number;
}

function TreeEntry({ node, tree, onOpen, depth }: Required<Omit<WikiTreeProps, 'nodes'>> & { node: WikiNode }) {
  const expanded = node.has_children && tree.isExpanded(node);
  const children = tree.childrenOf(node);
  const indent = Math.min(depth, FULLY_INDENTED) * INDENT_PX + Math.max(0, depth - FULLY_INDENTED) * DEEP_INDENT_PX;
  const toggleOnArrow = ({ key }: KeyboardEvent) => {
    if (node.has_children && key === (expanded ? 'ArrowLeft' : 'ArrowRight')) tree.toggle(node);
  };
  return (
    <li className="relative">
      {node.has_children && (
        <button
          type="button"
          aria-label={`${expanded ? 'Collapse' : 'Expand'} ${node.title}`}
          aria-expanded={expanded}
          className="absolute top-0 flex h-7 w-6 items-center justify-center rounded-md text-muted-foreground focus-inset hover:text-foreground"
          style={{ left: indent }}
          onClick={() => tree.toggle(node)}
        >
          <ChevronRight className={cx('size-3 transition-transform', expanded && 'rotate-90')} />
        </button>
      )}
      <NavRow
        icon={<NodeIcon node={node} />}
        current={tree.selected !== undefined && nodeKey(tree.selected) === nodeKey(node)}
        style={{ paddingLeft: indent + TOGGLE_PX }}
        onClick={() => onOpen(node)}
        onKeyDown={toggleOnArrow}
      >
        {node.title}
      </NavRow>
      {expanded && children && <WikiTree nodes={children} tree={tree} onOpen={onOpen} depth={depth + 1} />}
      {expanded && !children && (
        <div className="flex h-7 items-center" style={{ paddingLeft: indent + INDENT_PX + TOGGLE_PX }}>
          <Skeleton className="h-3 w-2/3" />
        </div>
      )}
    </li>
  );
}

export const WikiTree = ({ nodes, depth = 0, ...props }: WikiTreeProps) => (
  <ul>
    {nodes.map(node => (
      <TreeEntry key={nodeKey(node)} node={node} depth={depth} {...props} />
    ))}
  </ul>
);
