// The shells, agents and workspace apps on this machine, with one shared answer for the whole page.
import { useEffect } from 'react';
import type { ToolCatalogue } from '#contract/tools.js';
import { useAnswerInSight } from './answer.js';
import { onPageEvent, tellPage } from './page-events.js';
import { FRESH_MS } from './renewal.js';
import { sharedLoad } from './shared-load.js';

/** Whether the next load makes the main process search again. If this were an argument of the load, two answers would be kept. */
let rescan = false;
const catalogue = sharedLoad(async () => window.qv.tools(rescan), { keepMs: FRESH_MS });

/** `refresh` makes the main process search again, to find tools that were installed since. */
export async function loadTools(refresh = false): Promise<ToolCatalogue> {
  rescan = refresh;
  if (!refresh) return catalogue.load();
  const found = await catalogue.reload();
  tellPage('qv:tools-scanned', undefined);
  return found;
}

/** The last answer, however old it is. */
export const knownTools = (): ToolCatalogue | undefined => catalogue.known();

/** Null until the answer is there. Loads again when the user comes back to the tab, perhaps after installing an agent. */
export function useTools(): ToolCatalogue | null {
  const { value, reload } = useAnswerInSight(() => loadTools(), []);
  useEffect(() => onPageEvent('qv:tools-scanned', reload), [reload]);
  return value ?? knownTools() ?? null;
}
