import { isV4, type Source } from '../api/source.js';
import { useV4Session } from './v4-session.js';
import { useWorkbench } from './workbench.js';

function reasonOf(source: Source, hasV4Ended: boolean): string {
  if (!isV4({ source })) return 'Waiting for the desktop server.';
  return hasV4Ended ? 'Your v4 production session ended.' : 'Waiting for v4 production.';
}

/** Why some projects are missing in the list, with one sentence for each server at fault. */
export function useMissingProjects(): string[] {
  const projects = useWorkbench(state => state.projects);
  const unlisted = useWorkbench(state => state.unlisted);
  const hasV4Ended = useV4Session(state => state.hasEnded);
  const missing = unlisted.filter(source => projects.every(listed => listed.source !== source));
  return missing.map(source => reasonOf(source, hasV4Ended));
}
