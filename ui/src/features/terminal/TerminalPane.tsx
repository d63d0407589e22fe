// One terminal widget on one program. Closing the pane does not end the process: the next pane with the same key attaches to it.
import { useEffect, useEffectEvent, useRef, useState, type Ref } from 'react';
import { flushSync } from 'react-dom';
import type { Terminal } from '@xterm/xterm';
import type { TerminalRequest } from '#contract/terminal.js';
import { Button } from '../../kit/button.js';
import { ContextMenu } from '../../kit/context-menu.js';
import { hasFocusMovedOn, isLayerFocused, isTextField } from '../../kit/focus-return.js';
import { hasTerminalSession, type TerminalSession } from '../../stores/terminal-sessions.js';
import { hasOpenQuestion, pasteText } from './agent-screen.js';
import { attachWidget } from './attach-widget.js';
import { copySelection } from './clipboard.js';
import { FindBar } from './FindBar.js';
import { filterKey, type PaneCommand } from './key-filter.js';
import { PaneMenuItems, type PaneMenu } from './PaneMenuItems.js';
import type { ShareTarget } from './share-output.js';
import { readTerminal, type TerminalOutput } from './terminal-text.js';
import { openWidget, type Widget } from './widget.js';

export interface TerminalPaneHandle {
  element: HTMLElement;
  focus: () => void;
  hasOpenQuestion: () => boolean;
  /** Puts a text where the user writes to the program, without sending it. Resolves to false when the program does not accept it. */
  paste: (text: string) => Promise<boolean>;
  read: () => TerminalOutput | undefined;
}

export interface TerminalPaneProps {
  sessionKey: string;
  request: TerminalRequest;
  /** The pane's tab is in sight, and this is the pane in it that gets the focus. */
  active: boolean;
  menu: PaneMenu;
  onStarted: (program: Pick<TerminalSession, 'name' | 'cwd'>) => void;
  /** Called when the program ends while the pane is attached to it. */
  onExit: (exitCode: number) => void;
  onCommand: (command: PaneCommand) => void;
  onShare: (target: ShareTarget) => void;
  /** Called with null when the pane is unmounted. */
  onHandle: (handle: TerminalPaneHandle | null) => void;
}

/**
 * Whether a terminal that has just loaded or appeared may take the focus. Beside the active tab it may have opened by itself, so
 * there it takes it only from its own tab. In the active tab it takes it from anything but text fields, menus and dialogs.
 */
function mayTakeKeyboard(frame: HTMLElement): boolean {
  const at = document.activeElement;
  if (!at || at === document.body) return true;
  if (frame.contains(at) || isLayerFocused()) return false;
  const isInPlace = frame.closest('[data-tab-layer], aside')!.contains(at);
  const isInFront = frame.closest('[data-tab-layer="main"]') !== null;
  return isInPlace || (isInFront && !isTextField(at));
}

const COULD_NOT_START = 'Could not start';
const exited = (exitCode: number) => `Exited (${exitCode})`;

/**
 * Has the focus after the user has left the terminal, so that Tab and Shift+Tab continue from here. In a split view, Tab would
 * lead from an element with a negative `tabindex` back into the terminal.
 */
function FocusHolder({ ref }: { ref: Ref<HTMLDivElement> }) {
  const [focused, setFocused] = useState(false);
  return (
    <div
      ref={ref}
      role="group"
      aria-label="Terminal"
      tabIndex={focused ? 0 : -1}
      onFocus={() => setFocused(true)}
      onBlur={() => setFocused(false)}
      className="pointer-events-none absolute inset-0 z-10 focus-inset"
    />
  );
}

interface AttachedPaneProps extends TerminalPaneProps {
  /** Builds the pane again, which starts a program that could not start before. */
  onStartAgain: () => void;
}

function AttachedPane(props: AttachedPaneProps) {
  const { sessionKey, request, active, menu, onStarted, onExit, onCommand, onShare, onHandle, onStartAgain } = props;
  const frame = useRef<HTMLDivElement>(null);
  const box = useRef<HTMLDivElement>(null);
  const holderBefore = useRef<HTMLDivElement>(null);
  const holderAfter = useRef<HTMLDivElement>(null);
  const findField = useRef<HTMLInputElement>(null);
  const [widget, setWidget] = useState<Widget>();
  const [status, setStatus] = useState('Starting...');
  const [finding, setFinding] = useState(false);
  const [findText, setFindText] = useState('');

  function openFind(): void {
    flushSync(() => setFinding(true)); // what the user types next must not reach the program
    findField.current?.focus();
    findField.current?.select();
  }
  const takeKey = useEffectEvent((event: KeyboardEvent, terminal: Terminal) =>
    filterKey(event, {
      canClose: menu.canClose,
      onFind: openFind,
      onCopy: () => void copySelection(terminal),
      onCommand,
      onLeave: backwards => (backwards ? holderBefore : holderAfter).current?.focus(),
    }),
  );
  const attached = useEffectEvent((program: TerminalSession) => {
    if (program.error !== null) return setStatus(COULD_NOT_START);
    setStatus(program.exitCode === null ? '' : exited(program.exitCode));
    onStarted(program);
  });
  const ended = useEffectEvent((exitCode: number) => {
    setStatus(exited(exitCode));
    onExit(exitCode);
  });
  const currentRequest = useEffectEvent(() => request);
  const register = useEffectEvent(onHandle);

  useEffect(() => {
    const opened = openWidget(box.current!, frame.current!);
    const { terminal } = opened;
    terminal.attachCustomKeyEventHandler(event => takeKey(event, terminal));
    const detach = attachWidget(opened, {
      sessionKey,
      request: currentRequest(),
      onAttached: program => attached(program),
      onExit: exitCode => ended(exitCode),
    });
    register({
      element: frame.current!,
      focus: () => terminal.focus(),
      hasOpenQuestion: () => hasOpenQuestion(terminal),
      paste: text => pasteText(terminal, text),
      read: () => readTerminal(terminal),
    });
    setWidget(opened);
    return () => {
      register(null);
      detach();
      opened.dispose();
    };
  }, [sessionKey]);

  useEffect(() => {
    // A click into the find bar also makes a pane the active one, and a list may have been opened while the terminal loaded.
    if (active && mayTakeKeyboard(frame.current!)) widget?.terminal.focus();
  }, [active, widget]);

  function returnFocus(event: Event): void {
    event.preventDefault();
    if (box.current && !hasFocusMovedOn()) widget?.terminal.focus();
  }

  return (
    <div ref={frame} className="relative isolate min-h-0 flex-1 overflow-hidden">
      <FocusHolder ref={holderBefore} />
      <ContextMenu.Root>
        <ContextMenu.Trigger asChild>
          <div ref={box} className="terminal-box size-full" />
        </ContextMenu.Trigger>
        <ContextMenu.Content onCloseAutoFocus={returnFocus}>
          {widget && <PaneMenuItems terminal={widget.terminal} menu={menu} onShare={onShare} onCommand={onCommand} />}
        </ContextMenu.Content>
      </ContextMenu.Root>
      <FocusHolder ref={holderAfter} />
      {finding && widget && (
        <FindBar widget={widget} fieldRef={findField} text={findText} onText={setFindText} onClose={() => setFinding(false)} />
      )}
      {status && !finding && (
        <div className="pointer-events-none absolute top-1.5 right-4 z-20 flex items-center gap-1.5">
          <p role="status" className="rounded-sm bg-black/80 px-1.5 text-sm text-white/70">
            {status}
          </p>
          {status === COULD_NOT_START && (
            <Button size="sm" className="pointer-events-auto" onClick={onStartAgain}>
              Try again
            </Button>
          )}
        </div>
      )}
    </div>
  );
}

/**
 * A changed request builds the pane again only when this starts a process. The request changes right after most starts, when the
 * tab learns its folder. A new widget would then leave the program's first queries unanswered.
 */
export function TerminalPane(props: TerminalPaneProps) {
  const request = JSON.stringify(props.request);
  const [seen, setSeen] = useState({ request, starts: 0 });
  if (seen.request !== request) setSeen({ request, starts: seen.starts + (hasTerminalSession(props.sessionKey) ? 0 : 1) });
  const startAgain = () => setSeen({ request, starts: seen.starts + 1 });
  return <AttachedPane key={`${props.sessionKey} ${seen.starts}`} {...props} onStartAgain={startAgain} />;
}
