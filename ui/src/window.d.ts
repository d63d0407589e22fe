import type { Qv } from '#contract/channels.js';

declare global {
  interface Window {
    qv: Qv;
  }
  /** What was kept of earlier pages, by its keys. A script of the main process sets it before those of the page run. */
  var qvStored: Record<string, string>;
}
