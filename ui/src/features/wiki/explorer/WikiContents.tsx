import { FolderOpen } from 'lucide-react';
import type { WikiNode } from '../../../api/wiki-records.js';
import { EmptyState } from '../../../kit/empty-state.js';
import { BlocksPlaceholder } from '../../../kit/placeholders.js';
import { ViewState } from '../../../kit/view-state.js';
import { ViewBody, ViewHeader } from '../../../kit/view.js';
import { NodeIcon } from '../NodeIcon.js';
import { isLeaf, nodeKey } from './use-wiki-tree.js';

function summaryOf(node: WikiNode): string {
  if (node.child_count > 0) return `${node.child_count} inside`;
  return isLeaf(node) ? 'Page' : node.type;
}

interface WikiContentsProps {
  node: WikiNode;
  /** Missing while they load. */
  entries: readonly WikiNode[] | undefined;
  /** Why they are missing. */
  error: string | undefined;
  reload: () => void;
  onOpen: (node: WikiNode) => void;
}

/** The direct children of a book or a folder. */
export const WikiContents = ({ node, entries, error, reload, onOpen }: WikiContentsProps) => (
  <>
    <ViewHeader
      title={
        <span className="flex items-center gap-2">
          <NodeIcon node={node} />
          <span className="truncate">{node.title}</span>
        </span>
      }
    />
    <ViewState
      value={entries}
      error={error}
      reload={reload}
      placeholder={<BlocksPlaceholder heights={[58]} />}
      empty={entries?.length === 0 && <EmptyState icon={<FolderOpen />} title="Nothing here yet." />}
    >
      <ViewBody>
        <div className="grid grid-cols-[repeat(auto-fill,minmax(200px,1fr))] gap-2">
          {entries?.map(entry => (
            <button
              key={nodeKey(entry)}
              type="button"
              className="flex items-start gap-2 rounded-lg border bg-card px-3 py-2.5 text-left hover:bg-hover"
              onClick={() => onOpen(entry)}
            >
              <span className="flex h-5 items-center">
                <NodeIcon node={entry} />
              </span>
              <span className="min-w-0">
                <span dir="auto" className="line-clamp-2 font-medium">
                  {entry.title}
                </span>
                <span className="block text-sm text-muted-foreground first-letter:uppercase">{summaryOf(entry)}</span>
              </span>
            </button>
          ))}
        </div>
      </ViewBody>
    </ViewState>
  </>
);
