// What the five side panels are made of.
import type { ReactNode } from 'react';
import { RowsPlaceholder } from '../../../kit/placeholders.js';

export const PanelPlaceholder = ({ rows = 2 }: { rows?: number }) => <RowsPlaceholder rows={rows} twoLines />;

/** Stands where a list is empty. */
export const PanelNote = ({ children }: { children: ReactNode }) => <p className="p-3 text-muted-foreground">{children}</p>;

export const SectionTitle = ({ title, count }: { title: string; count?: number | undefined }) => (
  <h2 className="px-3 pt-3 font-medium">
    {title} <span className="ml-0.5 text-sm font-normal text-muted-foreground tabular-nums">{count}</span>
  </h2>
);

/** Small print of which some parts may be missing. */
export const dotted = (...parts: string[]): string => parts.filter(Boolean).join(' · ');
