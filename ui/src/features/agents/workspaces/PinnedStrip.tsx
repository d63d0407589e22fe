/*
 * Shows the pinned workspaces as a strip of buttons that is also a drop target. It keeps no list
 * of its own: pins come in through `pinned`, and a click hands the workspace's key to `onUnpin`.
 * The strip stays in place with a hint when nothing is pinned, as there would otherwise be nowhere
 * to drop the first one.
 */
import { useDroppable } from '@dnd-kit/core';
import { Pin, X } from 'lucide-react';
import { Button } from '../../../kit/button.js';
import { cx } from '../../../kit/cx.js';
import { workspaceTitle, type Workspace } from './group-workspaces.js';
import type { DropTarget } from './workspace-board.js';

/**
 * Typed as a `DropTarget`, so an id outside that type does not compile.
 */
const PINNED_DROP_ID: DropTarget = 'pinned';

export function PinnedStrip({ pinned, onUnpin }: { pinned: readonly Workspace[]; onUnpin: (key: string) => void }) {
  const { setNodeRef, isOver } = useDroppable({ id: PINNED_DROP_ID });
  return (
    <section
      ref={setNodeRef}
      aria-label="Pinned"
      className={cx(
        'mx-2 mt-2 flex min-h-9 flex-none items-start gap-2 rounded-lg bg-well px-3 py-1.5',
        isOver && 'outline-2 -outline-offset-2 outline-ring',
      )}
    >
      <h2 className="flex h-6 flex-none items-center gap-2 font-medium">
        <Pin className="text-muted-foreground" />
        Pinned
      </h2>
      <div className="flex min-h-6 min-w-0 flex-wrap items-center gap-1.5">
        {pinned.length === 0 && <p className="text-muted-foreground">Drop here to pin without changing status.</p>}
        {pinned.map(workspace => (
          <Button
            key={workspace.key}
            size="sm"
            title="Unpin"
            trailing={<X className="size-3! text-muted-foreground" />}
            onClick={() => onUnpin(workspace.key)}
            className="max-w-64"
          >
            {workspaceTitle(workspace)}
          </Button>
        ))}
      </div>
    </section>
  );
}
