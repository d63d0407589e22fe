// A terminal tab: its folder bar above up to six panes. The details pane shows it as a single pane without the bar.
import { useEffect, useEffectEvent, useState } from 'react';
import { X } from 'lucide-react';
import { DEFAULT_SHELL_ID, type TerminalRequest } from '#contract/terminal.js';
import type { ToolCatalogue } from '#contract/tools.js';
import { useAnswer } from '../../api/answer.js';
import { onPageEvent } from '../../api/page-events.js';
import type { Source } from '../../api/source.js';
import { loadTools } from '../../api/tools.js';
import { cx } from '../../kit/cx.js';
import { afterFocusReturn } from '../../kit/focus-return.js';
import { IconButton } from '../../kit/icon-button.js';
import { toast } from '../../kit/toaster.js';
import { View } from '../../kit/view.js';
import { bindingText } from '../../shared/shortcuts/binding.js';
import { useBindings } from '../../shared/shortcuts/user-bindings.js';
import { killTerminalSession } from '../../stores/terminal-sessions.js';
import { useWorkbench } from '../../stores/workbench.js';
import { askAgent } from './ask-agent.js';
import { FolderBar } from './FolderBar.js';
import type { PaneCommand } from './key-filter.js';
import { nearestPane } from './nearest-pane.js';
import {
  MAIN_PANE,
  canSplitPanes,
  paneLeaves,
  paneSessionKey,
  parsePanes,
  removePane,
  serializePanes,
  splitPane,
  type PaneLeaf,
  type SplitDirection,
} from './pane-tree.js';
import { PaneLayout } from './PaneLayout.js';
import { shareOutput, type ShareTarget } from './share-output.js';
import { useTerminalTask } from './terminal-task.js';
import { TerminalPane, type TerminalPaneHandle } from './TerminalPane.js';

const FOCUS_DIRECTIONS = { focusLeft: 'left', focusRight: 'right', focusUp: 'up', focusDown: 'down' } as const;

const { closeTab, updateTabParams } = useWorkbench.getState();

/** The fields of the request are those of the main pane. */
export interface TerminalViewProps extends Omit<TerminalRequest, 'cols' | 'rows'> {
  /** In the details pane, the key of its terminal. */
  tabId: string;
  projectKey?: string | undefined;
  /** The server of the task. */
  source?: Source | undefined;
  /** The stored tree. */
  panes?: string | undefined;
  /** For the details pane: no folder bar, no splits, no tab commands. */
  hideFolderBar?: boolean;
  active: boolean;
}

/** New panes run the same shell as the tab. In the tab of an agent, they run the first installed shell. */
function splitPaneTool(toolId: string, tools: ToolCatalogue | undefined): string {
  const shells = tools?.shells.filter(shell => shell.installed) ?? [];
  return (shells.find(shell => shell.id === toolId) ?? shells[0])?.id ?? DEFAULT_SHELL_ID;
}

/** Read from the store each time, as two panes can end before the next render. */
function storedTree(tabId: string) {
  const tab = useWorkbench.getState().tabs.find(({ id }) => id === tabId);
  return parsePanes(tab?.kind === 'terminal' ? tab.params?.panes : undefined);
}

interface PaneTitleProps {
  name: string;
  focused: boolean;
  onPress: () => void;
  onClose: (() => void) | undefined;
}

function PaneTitle({ name, focused, onPress, onClose }: PaneTitleProps) {
  const keys = bindingText(useBindings()['terminal.closePane']);
  return (
    <div
      onMouseDown={event => {
        event.preventDefault(); // it would take the keyboard from the terminal again
        onPress();
      }}
      className={cx('flex h-6 flex-none items-center pr-1 pl-3 text-sm', focused ? 'bg-selected' : 'text-muted-foreground')}
    >
      <span className="min-w-0 flex-1 truncate">{name}</span>
      {onClose && <IconButton label="Close pane" shortcut={keys} size="xs" icon={<X />} onClick={onClose} />}
    </div>
  );
}

export function TerminalView(props: TerminalViewProps) {
  const { tabId, projectKey, source: taskSource, panes, hideFolderBar = false, active, ...request } = props;
  const { toolId, cwd, account, taskId, taskUniqId } = request;
  const tree = parsePanes(hideFolderBar ? undefined : panes);
  const [chosenPane, setChosenPane] = useState(MAIN_PANE);
  const focusedPane = paneLeaves(tree).some(({ id }) => id === chosenPane) ? chosenPane : MAIN_PANE;
  const [names, setNames] = useState<Record<string, string>>({});
  const [handles] = useState(() => new Map<string, TerminalPaneHandle>());
  const { task, source } = useTerminalTask({ taskId, projectKey, source: taskSource });
  const tools = useAnswer(() => loadTools(), []);
  const nameOf = (paneId: string) => names[paneId] ?? (paneId === MAIN_PANE ? 'Terminal' : 'Shell');

  /** A pane that is not built yet takes the focus by itself. */
  function focusPane(paneId: string | undefined): void {
    if (!paneId) return;
    setChosenPane(paneId);
    handles.get(paneId)?.focus();
  }
  // The user comes to answer the agent, and must not type into the shell beside it.
  const focusAgent = useEffectEvent((shownTabId: string) => focusPane(shownTabId === tabId ? MAIN_PANE : undefined));
  useEffect(() => onPageEvent('qv:agent-shown', id => void afterFocusReturn(() => focusAgent(id))), []);

  function split(paneId: string, direction: SplitDirection): void {
    const before = storedTree(tabId);
    const folder = paneLeaves(before).find(({ id }) => id === paneId)?.cwd ?? cwd;
    const after = splitPane(before, paneId, direction, folder);
    if (!after) return void toast.info('A terminal tab holds up to six panes.');
    updateTabParams(tabId, { panes: serializePanes(after.tree) });
    focusPane(after.added);
  }

  /** `hasKeyboard` is false for a program that ended by itself: the focus then stays where the user is. */
  function closePane(paneId: string, hasKeyboard = true): void {
    if (paneId === MAIN_PANE) return;
    killTerminalSession(paneSessionKey(tabId, paneId));
    updateTabParams(tabId, { panes: serializePanes(removePane(storedTree(tabId), paneId)) });
    if (hasKeyboard) focusPane(MAIN_PANE);
  }

  function runCommand(paneId: string, command: PaneCommand): void {
    if (hideFolderBar) return;
    if (command === 'splitRight') split(paneId, 'right');
    else if (command === 'splitDown') split(paneId, 'down');
    else if (command === 'close') closePane(paneId);
    else if (command === 'closeTab') closeTab(tabId);
    else focusPane(nearestPane(paneId, FOCUS_DIRECTIONS[command], handles));
  }

  /** The tab keeps its title, which says what it was opened for. */
  function noteStart(paneId: string, name: string | null, folder: string | null): void {
    if (name) setNames(known => ({ ...known, [paneId]: name }));
    if (paneId === MAIN_PANE && folder && !hideFolderBar) updateTabParams(tabId, { cwd: folder });
  }

  const share = (paneId: string, target: ShareTarget) =>
    void shareOutput(target, handles.get(paneId)?.read(), nameOf(paneId), task);

  function renderPane({ id, cwd: ownFolder }: PaneLeaf) {
    const main = id === MAIN_PANE;
    return (
      <div
        key={id}
        role="group"
        aria-label={nameOf(id)}
        data-focused-pane={id === focusedPane ? '' : undefined}
        onFocus={() => setChosenPane(id)}
        className="flex h-full flex-col"
      >
        {tree.type === 'split' && (
          <PaneTitle
            name={nameOf(id)}
            focused={id === focusedPane}
            onPress={() => focusPane(id)}
            onClose={main ? undefined : () => closePane(id)}
          />
        )}
        {(main || !tools.loading) && (
          <TerminalPane
            sessionKey={paneSessionKey(tabId, id)}
            request={
              main ? request : { toolId: splitPaneTool(toolId, tools.value), cwd: ownFolder ?? cwd, account, taskId, taskUniqId }
            }
            active={active && id === focusedPane}
            menu={{ splittable: !hideFolderBar, canClose: !main, canSplit: canSplitPanes(tree), hasTask: task !== undefined }}
            onStarted={program => noteStart(id, program.name, program.cwd)}
            onExit={() => closePane(id, handles.get(id)?.element.contains(document.activeElement))}
            onCommand={command => runCommand(id, command)}
            onShare={target => share(id, target)}
            onHandle={handle => (handle ? handles.set(id, handle) : handles.delete(id))}
          />
        )}
      </div>
    );
  }

  return (
    <View>
      {!hideFolderBar && (
        <FolderBar
          tabId={tabId}
          toolId={toolId}
          cwd={cwd}
          projectKey={projectKey}
          taskId={taskId}
          task={task}
          source={source}
          canSplit={canSplitPanes(tree)}
          onSplit={direction => split(focusedPane, direction)}
          onShare={target => share(handles.has(focusedPane) ? focusedPane : MAIN_PANE, target)}
          focusTerminal={() => focusPane(focusedPane)}
          askAgent={request => askAgent(request, { sessionKey: tabId, cwd, pane: handles.get(MAIN_PANE) })}
        />
      )}
      <div className="min-h-0 flex-1">
        <PaneLayout node={tree} renderPane={renderPane} />
      </div>
    </View>
  );
}
