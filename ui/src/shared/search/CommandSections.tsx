import { Fragment, type ReactNode } from 'react';
import {
  Command,
  CommandEmpty,
  CommandGroup,
  CommandInput,
  CommandItem,
  CommandList,
  CommandSeparator,
} from '../../kit/command.js';
import { cx } from '../../kit/cx.js';

export interface CommandEntry {
  /** Unique within the list; typing it finds the entry too. */
  id: string;
  label: string;
  /** Further words that find it. */
  keywords?: readonly string[];
  icon?: ReactNode;
  /** Small print at the right end: keys, a status, a kind. */
  hint?: ReactNode;
  /** After the hint. */
  trailing?: ReactNode;
  /** The entry is shown, but cannot be chosen. */
  disabled?: boolean;
  muted?: boolean;
  onSelect: () => void;
}

export interface CommandSectionsProps {
  sections: readonly (readonly CommandEntry[])[];
  placeholder?: string;
  /** Without `query` and its setter the list keeps the search text itself. */
  query?: string;
  onQueryChange?: (query: string) => void;
  /** False when the caller has already filtered the entries. */
  shouldFilter?: boolean;
  emptyText?: string;
  /** Beside the search text: what is still to come, or why it does not. */
  note?: string | undefined;
  /** Called before the chosen entry runs, to close the dialog or menu around the list. */
  onChosen?: () => void;
  className?: string;
}

const Entry = ({ id, label, keywords = [], icon, hint, trailing, disabled, muted, onSelect }: CommandEntry) => (
  <CommandItem value={id} keywords={[label, ...keywords, id]} disabled={disabled ?? false} onSelect={onSelect}>
    {icon}
    <span className={cx('min-w-0 flex-1 truncate text-left', muted && !disabled && 'text-muted-foreground')}>{label}</span>
    {hint && <span className="max-w-1/2 flex-none truncate pl-4 text-xs text-muted-foreground">{hint}</span>}
    {trailing}
  </CommandItem>
);

/** A searchable list of things to do or to open, in sections: the palette and the menus that start something. */
export const CommandSections = ({
  sections,
  placeholder = 'Search tabs, terminals, agents...',
  query,
  onQueryChange,
  shouldFilter = true,
  emptyText = 'Nothing found.',
  note,
  onChosen,
  className = 'w-[380px]',
}: CommandSectionsProps) => (
  <Command shouldFilter={shouldFilter} label={placeholder} className={className}>
    <CommandInput
      placeholder={placeholder}
      note={note}
      {...(query !== undefined && { value: query })}
      {...(onQueryChange && { onValueChange: onQueryChange })}
    />
    <CommandEmpty>{emptyText}</CommandEmpty>
    <CommandList>
      {sections.map(
        (entries, i) =>
          entries.length > 0 && (
            <Fragment key={i}>
              {sections.slice(0, i).some(before => before.length > 0) && <CommandSeparator alwaysRender={!shouldFilter} />}
              <CommandGroup>
                {entries.map(entry => (
                  <Entry
                    key={entry.id}
                    {...entry}
                    onSelect={() => {
                      onChosen?.();
                      entry.onSelect();
                    }}
                  />
                ))}
              </CommandGroup>
            </Fragment>
          ),
      )}
    </CommandList>
  </Command>
);
