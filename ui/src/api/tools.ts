// Which shells, agents and workspace apps this machine has: looked up once for the whole page.
import type { ToolCatalogue } from '#contract/tools.js';
import { useAnswer } from './answer.js';
import { sharedLoad } from './shared-load.js';

/** Whether the next load makes the main process scan again. It is no argument of the load, which would keep two answers. */
let rescan = false;
const catalogue = sharedLoad(async () => window.qv.tools(rescan));

/** With `refresh` the main process scans again, to find what was installed since. */
export function loadTools(refresh = false): Promise<ToolCatalogue> {
  rescan = refresh;
  return refresh ? catalogue.reload() : catalogue.load();
}

/** Null until it is known. */
export const useTools = (): ToolCatalogue | null => useAnswer(() => loadTools(), []).value ?? catalogue.known() ?? null;
