import type { ReactNode } from 'react';

export interface SettingsSectionProps {
  title: string;
  description?: ReactNode;
  children: ReactNode;
}

export const SettingsSection = ({ title, description, children }: SettingsSectionProps) => (
  <section aria-label={title} className="not-first:mt-2">
    <h3 className="font-medium">{title}</h3>
    {description && <p className="text-muted-foreground">{description}</p>}
    <div className="mt-2 divide-y divide-border rounded-lg border">{children}</div>
  </section>
);

export interface SettingsRowProps {
  label: ReactNode;
  /** Cut to one line, with its whole text in the tooltip. */
  hint?: string | null | undefined;
  /** Shown in place of the hint, and never cut. */
  error?: string | null | undefined;
  children?: ReactNode;
}

/** A label with its controls, which move below it in a narrow pane. Without children it is only a text. */
export const SettingsRow = ({ label, hint, error, children }: SettingsRowProps) => (
  <div className="flex min-h-11 flex-wrap items-center gap-x-4 gap-y-1.5 px-3 py-1.5">
    <div className="min-w-0 flex-1 basis-40">
      <div>{label}</div>
      {error ? (
        <div role="status" className="text-sm wrap-anywhere text-destructive select-text">
          {error}
        </div>
      ) : (
        <div title={hint ?? undefined} className="truncate text-sm text-muted-foreground">
          {hint}
        </div>
      )}
    </div>
    {children && <div className="flex max-w-full flex-wrap items-center gap-2">{children}</div>}
  </div>
);
