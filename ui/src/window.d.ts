import type { Qv } from '../../src/contract/channels.js';

declare global {
  interface Window {
    qv: Qv;
  }
}
