// The undo points of a terminal's folder.
import { useEffect, useState } from 'react';
import { History, Save } from 'lucide-react';
import type { Checkpoint } from '#contract/checkpoints.js';
import { useAnswer } from '../../api/answer.js';
import type { TaskDetail } from '../../api/task-detail.js';
import { useTools } from '../../api/tools.js';
import { IconButton } from '../../kit/icon-button.js';
import { Menu } from '../../kit/menu.js';
import { Spinner } from '../../kit/spinner.js';
import { toast } from '../../kit/toaster.js';
import { saveWithToast } from '../../shared/fields/save-with-toast.js';
import { formatClock } from '../../shared/format/format-time.js';
import { RevertCheckpointDialog } from './RevertCheckpointDialog.js';

const AUTO_CHECKPOINT_LABEL = 'Agent session opened';
const MANUAL_CHECKPOINT_LABEL = 'Saved by hand';

export interface CheckpointMenuProps {
  /** The tab's id. */
  scope: string;
  cwd: string;
  toolId: string;
  task: TaskDetail | undefined;
  /** For `onCloseAutoFocus`. */
  returnFocus: (event: Event) => void;
}

export function CheckpointMenu({ scope, cwd, toolId, task, returnFocus }: CheckpointMenuProps) {
  const isAgent = useTools()?.agents.some(({ id }) => id === toolId) ?? false;
  const [wasOpened, setWasOpened] = useState(false);
  const [reverting, setReverting] = useState<Checkpoint>();
  const {
    value: checkpoints,
    error,
    reload,
  } = useAnswer(wasOpened && (() => window.qv.checkpoints.list(scope, cwd)), [scope, cwd]);

  useEffect(() => {
    // Most folders outside a project cannot have a checkpoint, and the user did not ask for this one.
    if (isAgent) window.qv.checkpoints.create(scope, cwd, AUTO_CHECKPOINT_LABEL).catch(() => {});
  }, [scope, cwd, isAgent]);

  function onOpenChange(open: boolean): void {
    if (!open) return;
    setWasOpened(true);
    reload();
  }

  async function save(): Promise<void> {
    const { n } = await window.qv.checkpoints.create(scope, cwd, MANUAL_CHECKPOINT_LABEL);
    toast.success(`Checkpoint ${n} saved.`);
    reload();
  }

  function entries() {
    if (error)
      return (
        <p role="menuitem" aria-disabled className="px-2 py-1 text-muted-foreground">
          {error}
        </p>
      );
    if (!checkpoints)
      return (
        <Menu.Item disabled icon={<Spinner />}>
          Loading
        </Menu.Item>
      );
    if (checkpoints.length === 0) return <Menu.Item disabled>No checkpoints yet</Menu.Item>;
    return checkpoints.map(checkpoint => (
      <Menu.Item
        key={checkpoint.n}
        hint={<span className="whitespace-nowrap tabular-nums">{formatClock(checkpoint.at)}</span>}
        onSelect={() => setReverting(checkpoint)}
      >
        {checkpoint.n}. {checkpoint.label}
      </Menu.Item>
    ));
  }

  return (
    <>
      <Menu.Root onOpenChange={onOpenChange}>
        <Menu.Trigger asChild>
          <IconButton label="Checkpoints" tooltip="Checkpoints: save or revert the folder's files" size="sm" icon={<History />} />
        </Menu.Trigger>
        <Menu.Content align="end" className="w-80" onCloseAutoFocus={returnFocus}>
          <Menu.Item icon={<Save />} disabled={error !== undefined} onSelect={() => void saveWithToast(save)}>
            Save checkpoint
          </Menu.Item>
          <Menu.Separator />
          <Menu.Label>Revert to</Menu.Label>
          {entries()}
        </Menu.Content>
      </Menu.Root>
      {reverting && (
        <RevertCheckpointDialog
          scope={scope}
          cwd={cwd}
          checkpoint={reverting}
          task={task}
          onClose={() => setReverting(undefined)}
          onReverted={reload}
          returnFocus={returnFocus}
        />
      )}
    </>
  );
}
