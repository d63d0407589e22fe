// Shared parts of the five side panels.
import type { ReactNode } from 'react';
import { RowsPlaceholder } from '../../../kit/placeholders.js';

export const PanelPlaceholder = ({ rows = 2 }: { rows?: number }) => <RowsPlaceholder rows={rows} twoLines />;

/** Shown in place of an empty list. */
export const PanelNote = ({ children }: { children: ReactNode }) => <p className="p-3 text-muted-foreground">{children}</p>;

export const SectionTitle = ({ title, count }: { title: string; count?: number | undefined }) => (
  <h2 className="px-3 pt-3 font-medium">
    {title} <span className="ml-0.5 text-sm font-normal text-muted-foreground tabular-nums">{count}</span>
  </h2>
);

/** Joins the parts that are not empty. */
export const dotted = (...parts: string[]): string => parts.filter(Boolean).join(' · ');
