/*
 * Shows one resumed agent session as a header above a live terminal. The target from the workbench
 * store supplies both, and its sessionKey ties the pane to the running process: it is the
 * terminal's tab id and also what the stop button kills. When fork is set, the header says so and
 * the terminal gets the same flag with the session's id.
 */
import { GitFork, X } from 'lucide-react';
import { TerminalView } from '../../features/terminal/TerminalView.js';
import { ExactText } from '../../kit/exact-text.js';
import { IconButton } from '../../kit/icon-button.js';
import { AgentIcon } from '../../shared/agents/AgentIcon.js';
import { killTerminalSession } from '../../stores/terminal-sessions.js';
import { useWorkbench, type ResumedSession } from '../../stores/workbench.js';

/** Continues an agent's session in a terminal. The session keeps running unless the pane is left by its own button. */
export function ResumePane({ target }: { target: ResumedSession }) {
  const { resumeId, toolId, cwd, title, fork, sessionKey } = target;
  // Clearing the target takes the session out of this pane but does not end it, so the kill has to
  // be requested here as well.
  function stop(): void {
    killTerminalSession(sessionKey);
    useWorkbench.getState().setResumeTarget(null);
  }
  // With sessionKey as its key, the terminal is mounted anew for another session instead of being
  // reused.
  return (
    <div className="flex h-full flex-col">
      <header className="flex flex-none flex-wrap items-start gap-x-2 gap-y-1 border-b py-1 pr-2 pl-3">
        <AgentIcon id={toolId} className="mt-2.5" />
        <div className="min-w-0 flex-1">
          <h2 title={title} dir="auto" className="truncate font-medium">
            {title}
          </h2>
          <p className="flex text-sm text-muted-foreground">
            <ExactText keepEnd>{cwd ?? 'Home folder'}</ExactText>
          </p>
        </div>
        <IconButton label="Stop and close" size="sm" icon={<X />} onClick={stop} className="mt-1.5" />
        {fork && (
          <p className="mb-1 flex w-full gap-1 text-sm text-warning-text">
            <GitFork className="mt-0.5 size-3!" />
            Still running elsewhere, so this continues it as a new session.
          </p>
        )}
      </header>
      <div className="min-h-0 flex-1">
        <TerminalView
          key={sessionKey}
          tabId={sessionKey}
          toolId={toolId}
          cwd={cwd ?? undefined}
          resume={{ id: resumeId, fork }}
          hideFolderBar
          active
        />
      </div>
    </div>
  );
}
