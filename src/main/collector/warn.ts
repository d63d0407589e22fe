import { reasonOf } from '../servers/api-bridge.js';

/** The collector's failures are written to the console, and never shown to the user. */
export const warn = (what: string, error: unknown): void => console.warn(`[agent-collector] ${what}`, reasonOf(error));
