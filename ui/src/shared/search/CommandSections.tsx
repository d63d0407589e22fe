import { Fragment, type ReactNode } from 'react';
import { searchForm, searchForWords } from '#contract/text.js';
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
  /** Unique within the list. Typing it finds the entry too. */
  id: string;
  label: string;
  /** More words that find it. */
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
  /** Without `query` and its setter, the list keeps the search text itself. */
  query?: string;
  onQueryChange?: (query: string) => void;
  /** False when the caller has already filtered the entries. */
  shouldFilter?: boolean;
  emptyText?: string;
  /** Shown beside the search text: that results are still loading, or why there are none. */
  note?: string | undefined;
  /** Called before the chosen entry runs, to close the dialog or menu around the list. */
  onChosen?: () => void;
  className?: string;
}

/** Whether a word contains these letters in their order: "codex" contains "cdx". */
function spells(word: string, letters: string): boolean {
  let at = 0;
  return [...letters].every(letter => (at = word.indexOf(letter, at) + 1) > 0);
}

/**
 * Finds entries by the words in them, and only if there are none, by some letters of a word. The library's own search takes
 * letters from anywhere and keeps the order of the sections, so that "cod" would choose the preview before "Codex".
 */
const searchIn = (entries: readonly CommandEntry[]) =>
  function rank(_id: string, typed: string, texts: string[] = []): number {
    const contains = searchForWords(typed.trim());
    const letters = searchForm(typed.trim());
    if (contains(...texts)) return searchForm(texts[0]!).startsWith(letters) ? 1 : 0.5;
    if (entries.some(({ id, label, keywords = [] }) => contains(label, ...keywords, id))) return 0;
    const words = searchForm(texts.join(' ')).split(/[^\p{L}\p{N}]/u);
    return words.some(word => spells(word, letters)) ? 0.5 : 0;
  };

const Entry = ({ id, label, keywords = [], icon, hint, trailing, disabled, muted, onSelect }: CommandEntry) => (
  <CommandItem value={id} keywords={[label, ...keywords, id]} disabled={disabled ?? false} onSelect={onSelect}>
    {icon}
    <span className={cx('min-w-0 flex-1 truncate text-left', muted && !disabled && 'text-muted-foreground')}>{label}</span>
    {hint && <span className="max-w-1/2 flex-none truncate pl-4 text-xs text-muted-foreground">{hint}</span>}
    {trailing}
  </CommandItem>
);

/** A searchable list in sections, of things to do or to open: the palette and the menus that start something. */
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
  <Command shouldFilter={shouldFilter} filter={searchIn(sections.flat())} label={placeholder} className={className}>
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
