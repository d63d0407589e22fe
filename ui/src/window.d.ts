import type { Qv } from '#contract/channels.js';

declare global {
  interface Window {
    qv: Qv;
  }
  /** What earlier pages have stored, by key. A script of the main process sets it before the scripts of the page run. */
  var qvStored: Record<string, string>;
}
