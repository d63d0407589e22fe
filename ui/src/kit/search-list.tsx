import type { ReactNode } from 'react';
import { Check } from 'lucide-react';
import { Command, CommandEmpty, CommandInput, CommandItem, CommandList } from './command.js';

export interface Option {
  value: string;
  /** What is searched, and shown unless `content` says otherwise. */
  label: string;
  content?: ReactNode;
  disabled?: boolean;
}

export interface SearchListProps {
  options: readonly Option[];
  value: string | undefined;
  onChoose: (value: string) => void;
  searchPlaceholder?: string | undefined;
  emptyText?: string | undefined;
  /** Hears what is typed, for options that a server finds. Those are not filtered here. */
  onSearch?: ((text: string) => void) | undefined;
}

/** Choices that are found by typing. */
export const SearchList = ({
  options,
  value,
  onChoose,
  searchPlaceholder = 'Search',
  emptyText = 'Nothing found.',
  onSearch,
}: SearchListProps) => (
  <Command label={searchPlaceholder} defaultValue={value ?? ''} shouldFilter={!onSearch}>
    <CommandInput placeholder={searchPlaceholder} onValueChange={text => onSearch?.(text)} />
    <CommandEmpty>{emptyText}</CommandEmpty>
    <CommandList className="max-h-72!">
      {options.map(option => (
        <CommandItem
          key={option.value}
          value={option.value}
          keywords={[option.label]}
          disabled={option.disabled ?? false}
          onSelect={() => onChoose(option.value)}
        >
          <span className="min-w-0 flex-1 truncate text-left">{option.content ?? option.label}</span>
          {option.value === value && <Check />}
        </CommandItem>
      ))}
    </CommandList>
  </Command>
);
