// Which shells, agents and workspace apps this machine has: one answer for the whole page.
import { useEffect } from 'react';
import type { ToolCatalogue } from '#contract/tools.js';
import { useAnswerInSight } from './answer.js';
import { onPageEvent, tellPage } from './page-events.js';
import { FRESH_MS } from './renewal.js';
import { sharedLoad } from './shared-load.js';

/** Whether the next load makes the main process scan again. It is no argument of the load, which would keep two answers. */
let rescan = false;
const catalogue = sharedLoad(async () => window.qv.tools(rescan), { keepMs: FRESH_MS });

/** With `refresh` the main process scans again, to find what was installed since. */
export async function loadTools(refresh = false): Promise<ToolCatalogue> {
  rescan = refresh;
  if (!refresh) return catalogue.load();
  const found = await catalogue.reload();
  tellPage('qv:tools-scanned', undefined);
  return found;
}

/** Null until it is known. Whoever comes back from installing an agent finds it. */
export function useTools(): ToolCatalogue | null {
  const { value, reload } = useAnswerInSight(() => loadTools(), []);
  useEffect(() => onPageEvent('qv:tools-scanned', reload), [reload]);
  return value ?? catalogue.known() ?? null;
}
