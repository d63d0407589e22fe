/*
 * Shows one of three agent screens and remembers which one the user chose. The mode comes from the
 * stored value at first, then from the switch or from a page event. The switch is built here and
 * handed to whichever screen is shown.
 */
import { useEffect, useRef, useState } from 'react';
import { onPageEvent } from '../../api/page-events.js';
import { Segmented } from '../../kit/segmented.js';
import { readStored, writeStored } from '../../stores/stored-values.js';
import { AgentReportView } from './reports/AgentReportView.js';
import { TaskAgentBoard } from './tasks/TaskAgentBoard.js';
import { WorkspaceBoard } from './workspaces/WorkspaceBoard.js';

const MODE_KEY = 'qv.agentBoard.mode';
const MODES = [
  { value: 'workspaces', label: 'Workspaces' },
  { value: 'tasks', label: 'Tasks' },
  { value: 'reports', label: 'Reports' },
] as const;
type Mode = (typeof MODES)[number]['value'];

/**
 * Undefined for null and for names that are not a mode, so callers can fall back with `??`.
 */
const modeNamed = (name: string | null) => MODES.find(({ value }) => value === name)?.value;

/** Three screens in one tab. Each has the switch between them in its own header. */
export function AgentBoardView() {
  const [mode, setMode] = useState<Mode>(() => modeNamed(readStored(MODE_KEY)) ?? 'workspaces');
  // An unknown name keeps the current screen. A change made by an event is not stored and does not
  // move the focus.
  useEffect(() => onPageEvent('qv:agent-board-mode', name => setMode(shown => modeNamed(name) ?? shown)), []);

  // The switch is mounted again with each screen, and would otherwise lose the focus.
  const switched = useRef(false);
  // React also calls this with null when the old switch goes away. The flag has to survive that
  // call, and is cleared only once the new switch is there, so later renders do not take the
  // focus.
  const regainFocus = (element: HTMLElement | null) => {
    if (!element || !switched.current) return;
    switched.current = false;
    element.querySelector<HTMLElement>('[aria-checked="true"]')?.focus();
  };
  const choose = (chosen: Mode) => {
    switched.current = true;
    setMode(chosen);
    writeStored(MODE_KEY, chosen);
  };
  const modeSwitch = <Segmented ref={regainFocus} aria-label="Agent Board mode" options={MODES} value={mode} onChange={choose} />;

  if (mode === 'tasks') return <TaskAgentBoard modeSwitch={modeSwitch} />;
  if (mode === 'reports') return <AgentReportView modeSwitch={modeSwitch} />;
  return <WorkspaceBoard modeSwitch={modeSwitch} />;
}
