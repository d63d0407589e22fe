import type { ReactNode } from 'react';
import { TriangleAlert } from 'lucide-react';

/** The last line of a group, for a setting that is allowed but will cause problems. */
export const RowWarning = ({ children }: { children: ReactNode }) => (
  <p role="alert" className="flex items-start gap-2 px-3 py-2 text-destructive">
    <TriangleAlert className="mt-[3px]" />
    <span className="min-w-0">{children}</span>
  </p>
);
