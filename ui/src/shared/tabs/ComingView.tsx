import type { TabKind } from '../../stores/tabs.js';
import { TabIcon } from './TabIcon.js';

/** Stands in the place of a screen that this version does not have yet. */
export const ComingView = ({ kind, what }: { kind: TabKind; what: string }) => (
  <p className="flex h-full flex-col items-center justify-center gap-3 p-6 text-center text-balance text-muted-foreground">
    <TabIcon kind={kind} className="size-5 text-faint" />
    {what} will open here in a later version.
  </p>
);
