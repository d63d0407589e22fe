import { reasonOf } from '../servers/api-bridge.js';

/** The collector's failures go to the console and never to the user. */
export const warn = (what: string, error: unknown): void => console.warn(`[agent-collector] ${what}`, reasonOf(error));
