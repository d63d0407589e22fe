// The row above a terminal's panes: its folder, its task, and what can be done with both.
import { useState } from 'react';
import {
  BookOpen,
  ChevronDown,
  Columns2,
  Folder,
  FolderOpen,
  Forward,
  MessageSquare,
  MessageSquareShare,
  Rows2,
} from 'lucide-react';
import { taskKeyOf } from '#contract/task.js';
import { sentenceOf } from '../../api/sentence.js';
import type { Source } from '../../api/source.js';
import type { TaskDetail } from '../../api/task-detail.js';
import { useTools } from '../../api/tools.js';
import { Button } from '../../kit/button.js';
import { ExactText } from '../../kit/exact-text.js';
import { hasFocusMovedOn } from '../../kit/focus-return.js';
import { IconButton } from '../../kit/icon-button.js';
import { Menu } from '../../kit/menu.js';
import { toast } from '../../kit/toaster.js';
import { Tooltip } from '../../kit/tooltip.js';
import { Toolbar } from '../../kit/view.js';
import { bindingText } from '../../shared/shortcuts/binding.js';
import { useBindings } from '../../shared/shortcuts/user-bindings.js';
import { openTaskTab } from '../../shared/tabs/open-task.js';
import { killTerminalSession } from '../../stores/terminal-sessions.js';
import { useWorkbench } from '../../stores/workbench.js';
import { HandoffDialog, type AskableAgent } from '../handoff/index.js';
import { CheckpointMenu } from './CheckpointMenu.js';
import type { SplitDirection } from './pane-tree.js';
import type { ShareTarget } from './share-output.js';

/**
 * Taken from the store once, when the module loads, so the bar can call it without subscribing to
 * the store and rendering again on its changes.
 */
const { updateTabParams } = useWorkbench.getState();

export interface FolderBarProps {
  tabId: string;
  toolId: string;
  /**
   * When undefined, the bar shows "Home folder" and leaves out the checkpoint menu.
   */
  cwd: string | undefined;
  projectKey: string | undefined;
  /**
   * Can be set while `task` is still undefined. The task button then shows already, but the
   * handoff button and the send menu wait for the task itself.
   */
  taskId: number | undefined;
  /** Missing until it has loaded. */
  task: TaskDetail | undefined;
  /**
   * Needed to open the task's tab. Until it is there, a click on the task button only shows a
   * message.
   */
  source: Source | undefined;
  /**
   * When false, both split buttons stay in place but are disabled.
   */
  canSplit: boolean;
  onSplit: (direction: SplitDirection) => void;
  onShare: (target: ShareTarget) => void;
  focusTerminal: () => void;
  /** Asks the agent in the main pane. */
  askAgent: AskableAgent['ask'];
}

/**
 * Needs only the id, so it works before the task has loaded: the label is then "Task", and the tab
 * opens with an undefined title.
 */
function TaskButton({ taskId, task, source }: Pick<FolderBarProps, 'task' | 'source'> & { taskId: number }) {
  const name = task && `${taskKeyOf(task)} ${task.title}`;
  function open(): void {
    if (source) openTaskTab({ id: taskId, title: task?.title }, source);
    else toast.info("This task's project is still loading. Try again in a moment.");
  }
  return (
    <Tooltip label={name ? `Open ${name}` : 'Open the task'}>
      <Button kind="quiet" size="sm" onClick={open}>
        {task ? <span className="font-mono">{taskKeyOf(task)}</span> : 'Task'}
      </Button>
    </Tooltip>
  );
}

/** For `onCloseAutoFocus`. */
interface ReturnsFocus {
  /**
   * Has to call `preventDefault` on the event, or the closing menu or dialog puts the focus back
   * on its own trigger.
   */
  returnFocus: (event: Event) => void;
}

interface HandoffButtonProps extends ReturnsFocus, Pick<FolderBarProps, 'toolId' | 'askAgent'> {
  task: TaskDetail;
}

/**
 * Keeps the dialog's open state next to its button. `agent` stays undefined while the tools are
 * loading and when the tab's tool is not in the list of agents, so the dialog must also work
 * without one.
 */
function HandoffButton({ toolId, task, askAgent, returnFocus }: HandoffButtonProps) {
  const [open, setOpen] = useState(false);
  // A shell would run the instruction as a command, so only an agent is asked to write the handoff.
  const agent = useTools()?.agents.find(({ id }) => id === toolId);
  return (
    <>
      <Tooltip label="Hand the task on to the next person or their agent">
        <Button kind="quiet" size="sm" icon={<Forward />} onClick={() => setOpen(true)}>
          Hand off
        </Button>
      </Tooltip>
      <HandoffDialog
        open={open}
        onOpenChange={setOpen}
        task={task}
        agent={agent && { name: agent.name, ask: askAgent }}
        returnFocus={returnFocus}
      />
    </>
  );
}

/**
 * For tabs whose task has loaded, as two of the three targets write to that task. Without a task,
 * the bar shows a plain button for the chat target instead. The choice is only passed on as a
 * `ShareTarget`; the terminal view picks the pane and reads its text.
 */
const SendMenu = ({ onShare, returnFocus }: ReturnsFocus & Pick<FolderBarProps, 'onShare'>) => (
  <Menu.Root>
    <Tooltip label="Send the selection, or the last 200 lines, to chat or the task">
      <Menu.Trigger asChild>
        <Button kind="quiet" size="sm" trailing={<ChevronDown />}>
          Send
        </Button>
      </Menu.Trigger>
    </Tooltip>
    <Menu.Content align="end" onCloseAutoFocus={returnFocus}>
      <Menu.Item icon={<MessageSquareShare />} onSelect={() => onShare('chat')}>
        Send selection to chat
      </Menu.Item>
      <Menu.Item icon={<MessageSquare />} onSelect={() => onShare('comment')}>
        Add to task as comment
      </Menu.Item>
      <Menu.Item icon={<BookOpen />} onSelect={() => onShare('wiki')}>
        Save to task wiki page
      </Menu.Item>
    </Menu.Content>
  </Menu.Root>
);

/**
 * Holds no state of its own. Splitting, sharing and focusing go back to the terminal view through
 * the callbacks, which apply them to the focused pane. Choosing a folder is handled here, by
 * ending the main session and changing the tab's stored params.
 */
export function FolderBar({
  tabId,
  toolId,
  cwd,
  projectKey,
  taskId,
  task,
  source,
  canSplit,
  onSplit,
  onShare,
  focusTerminal,
  askAgent,
}: FolderBarProps) {
  const bindings = useBindings();

  /** After a choice here the user types to the program. On a button of the bar, the letters would open other screens. */
  function returnFocus(event: Event): void {
    // Stops the menu or dialog from focusing its trigger, which would otherwise happen right after
    // this handler and take the keyboard from the terminal.
    event.preventDefault();
    // A choice may itself have moved the focus, for example to a field it opened. In that case the
    // terminal must not take it back.
    if (!hasFocusMovedOn()) focusTerminal();
  }

  /** Starts the main pane again in the chosen folder, without its old instructions. The other panes keep their processes. */
  async function chooseFolder(): Promise<void> {
    // Covers the whole sequence. If the folder picker fails, the running program is not touched,
    // because the session is ended only after a folder has come back.
    try {
      const chosen = await window.qv.chooseProjectFolder(projectKey ?? '');
      // Cancelling the picker, or choosing the folder the tab already has, must not cost the user
      // the running program, so only the focus goes back.
      if (!chosen || chosen === cwd) return focusTerminal();
      // Must come before the params change. `TerminalPane` builds its pane again for a changed
      // request only when no session exists for its key. With the old session still there, the new
      // folder would be stored but the old program would stay on screen.
      killTerminalSession(tabId);
      // The fields are set to undefined by name because an update changes just the fields it is
      // given: a split, for instance, passes only `panes`. Leaving `prompt` out would give the old
      // instructions to the new program. `panes` is not listed, so the split layout survives.
      updateTabParams(tabId, {
        cwd: chosen,
        prompt: undefined,
        purpose: undefined,
        spinoffRef: undefined,
        autoApprove: undefined,
        unasked: undefined,
      });
    } catch (e) {
      // The fallback is used when no sentence can be made from the error.
      toast.error(sentenceOf(e) || 'Could not choose a folder.');
    }
  }

  // The checkpoint menu is keyed by folder, so after a folder change it is built anew and carries
  // no state over from the previous folder. Its scope is the tab id, so checkpoints are asked for
  // per tab and folder.
  return (
    <Toolbar aria-label="Terminal" className="min-h-[45px]">
      <p className="flex w-0 min-w-24 grow items-center gap-1.5 text-sm text-muted-foreground">
        <Folder />
        <ExactText keepEnd className="select-text">
          {cwd ?? 'Home folder'}
        </ExactText>
      </p>
      <div className="-mr-1 flex flex-wrap items-center gap-0.5">
        {taskId !== undefined && <TaskButton taskId={taskId} task={task} source={source} />}
        {task && <HandoffButton toolId={toolId} task={task} askAgent={askAgent} returnFocus={returnFocus} />}
        {task ? (
          <SendMenu onShare={onShare} returnFocus={returnFocus} />
        ) : (
          <IconButton
            label="Send selection to chat"
            tooltip="Send selection to chat (the last 200 lines when nothing is selected)"
            size="sm"
            icon={<MessageSquareShare />}
            onClick={() => onShare('chat')}
          />
        )}
        {cwd && <CheckpointMenu key={cwd} scope={tabId} cwd={cwd} toolId={toolId} task={task} returnFocus={returnFocus} />}
        <IconButton
          label="Split right"
          shortcut={bindingText(bindings['terminal.splitRight'])}
          size="sm"
          icon={<Columns2 />}
          disabled={!canSplit}
          onClick={() => onSplit('right')}
        />
        <IconButton
          label="Split down"
          shortcut={bindingText(bindings['terminal.splitDown'])}
          size="sm"
          icon={<Rows2 />}
          disabled={!canSplit}
          onClick={() => onSplit('down')}
        />
        <IconButton label="Choose folder" size="sm" icon={<FolderOpen />} onClick={() => void chooseFolder()} />
      </div>
    </Toolbar>
  );
}
