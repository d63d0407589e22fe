// The two servers, and which of them a project is on.
import { SOURCE_DESKTOP, SOURCE_V4, type Source } from '#contract/data.js';

export type { Source };
type Sourced = { source?: unknown } | null | undefined;

/** Records of the desktop server may come without a source. */
export const sourceOf = (record: Sourced): Source => (record?.source === SOURCE_V4 ? SOURCE_V4 : SOURCE_DESKTOP);
export const isV4 = (record: Sourced): boolean => sourceOf(record) === SOURCE_V4;

let current: Source = SOURCE_DESKTOP;
export const currentSource = (): Source => current;
/** Only the workbench store calls this, whenever its project changes. */
export function followProject(project: Sourced): void {
  current = sourceOf(project);
}

const projects = new Map<string, Source>();
export const rememberProjectSource = (uniqId: string, source: Source): void => void projects.set(uniqId, source);
export const projectSource = (uniqId: string): Source | undefined => projects.get(uniqId);
