import type { Qv } from '#contract/channels.js';

declare global {
  interface Window {
    qv: Qv;
  }
}
