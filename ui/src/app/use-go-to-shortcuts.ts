import { useEffect } from 'react';
import { GO_TO_VIEWS } from '../shared/shortcuts/commands.js';
import { agentBoardShown, dispatchShortcut, onShortcut } from '../shared/shortcuts/dispatch.js';
import { focusFirstField } from '../shared/tabs/active-layer.js';
import { useWorkbench } from '../stores/workbench.js';
import { followWriting } from './follow-writing.js';

/** Handles the keyboard shortcuts of all commands, and opens the views that have a shortcut. */
export function useGoToShortcuts(): void {
  useEffect(() => {
    const forget = GO_TO_VIEWS.map(({ command, kind }) =>
      onShortcut(command, () => {
        const { activeTabId, openTab } = useWorkbench.getState();
        const isOpening = openTab({ kind }) !== activeTabId;
        // A new view takes the focus only if nothing else has it.
        if (isOpening) (document.activeElement as HTMLElement | null)?.blur();
        else focusFirstField();
      }),
    );
    const listening = new AbortController();
    followWriting(listening.signal);
    const listener = (event: KeyboardEvent) => void dispatchShortcut(event, agentBoardShown());
    window.addEventListener('keydown', listener, { signal: listening.signal });
    return () => {
      for (const stop of forget) stop();
      listening.abort();
    };
  }, []);
}
