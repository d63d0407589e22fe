import type { Id, Uid } from '../records.js';

/** Which of the two project servers an instance plays. */
export type Kind = 'desktop' | 'v4';

/** Both servers use the same numbers, so only the unique id tells their records apart. */
export const uid = (kind: Kind, what: string, id: Id): Uid => `${kind === 'desktop' ? 'qd' : 'v4'}-${what}-${id}`;
