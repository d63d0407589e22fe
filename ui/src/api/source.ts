// The two servers. A record is its server and its id, since the same ids occur on both.
import { SOURCE_DESKTOP, SOURCE_V4, type Source } from '#contract/data.js';

export type { Source };
type Sourced = { source?: unknown } | null | undefined;

/** Records of the desktop server may come without a source. */
export const sourceOf = (record: Sourced): Source => (record?.source === SOURCE_V4 ? SOURCE_V4 : SOURCE_DESKTOP);
export const isV4 = (record: Sourced): boolean => sourceOf(record) === SOURCE_V4;
