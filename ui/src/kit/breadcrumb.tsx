import type { ReactNode } from 'react';
import { ChevronRight } from 'lucide-react';

export interface Crumb {
  key: string | number;
  label: ReactNode;
  onOpen: () => void;
}

/** The ancestors of what is shown, which is its children. In a narrow pane the ancestors are shortened first. */
export const Breadcrumb = ({ trail, children }: { trail: readonly Crumb[]; children: ReactNode }) => (
  <nav aria-label="Breadcrumb" className="flex min-w-0 flex-1 grow-[99] basis-40 items-center gap-0.5">
    {trail.map(({ key, label, onOpen }) => (
      <span key={key} className="flex min-w-10 shrink-[9] items-center gap-0.5 text-muted-foreground">
        <button
          type="button"
          dir="auto"
          onClick={onOpen}
          className="h-6 truncate rounded-md px-1 hover:bg-hover hover:text-foreground"
        >
          {label}
        </button>
        <ChevronRight className="size-3 text-faint" />
      </span>
    ))}
    <span aria-current="page" dir="auto" className="truncate px-1 font-medium">
      {children}
    </span>
  </nav>
);
