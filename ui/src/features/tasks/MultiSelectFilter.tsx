import { useState, type KeyboardEvent } from 'react';
import { ChevronDown } from 'lucide-react';
import { searchFor } from '#contract/text.js';
import { Count, Dot } from '../../kit/badge.js';
import { Button } from '../../kit/button.js';
import { Checkbox } from '../../kit/checkbox.js';
import { Popover, PopoverContent, PopoverTrigger } from '../../kit/popover.js';
import { SearchField } from '../../kit/search-field.js';
import { SEARCHED_FROM } from '../../kit/select.js';

export interface FilterChoice {
  value: number | string;
  label: string;
  /** Six hex digits. */
  color?: string | null;
}

export interface MultiSelectFilterProps {
  label: string;
  options: readonly FilterChoice[];
  chosen: readonly number[];
  onChange: (chosen: number[]) => void;
}

/** The arrows go from box to box, so that a long list needs no Tab key for each. */
function moveFocus(event: KeyboardEvent<HTMLElement>) {
  const step = { ArrowDown: 1, ArrowUp: -1 }[event.key];
  if (!step || event.nativeEvent.isComposing) return;
  const stops = [...event.currentTarget.querySelectorAll<HTMLElement>('[type=text], [role=checkbox]')];
  stops.at((stops.indexOf(document.activeElement as HTMLElement) + step) % stops.length)?.focus();
  event.preventDefault();
}

/** Mounted only while they are in sight, so that each look at them begins with all. */
function Choices({ options, chosen, onChange }: Omit<MultiSelectFilterProps, 'label'>) {
  const [typed, setTyped] = useState('');
  const isFound = searchFor(typed);
  const found = options.filter(option => isFound(option.label));
  return (
    <>
      {options.length >= SEARCHED_FROM && (
        <SearchField type="text" label="Search" value={typed} onChange={setTyped} className="mb-1 w-64 flex-none" />
      )}
      <div className="flex min-h-0 flex-col overflow-y-auto">
        {found.length === 0 && (
          <p className="px-2 py-1 text-muted-foreground">{options.length === 0 ? 'No options' : 'Nothing found.'}</p>
        )}
        {found.map(option => {
          const value = Number(option.value);
          const others = chosen.filter(other => other !== value);
          return (
            <Checkbox
              key={value}
              checked={chosen.includes(value)}
              onCheckedChange={on => onChange(on ? [...others, value] : others)}
              className="flex-none rounded-md px-2 hover:bg-hover"
            >
              {option.color && <Dot color={`#${option.color}`} />}
              <span className="truncate">{option.label}</span>
            </Checkbox>
          );
        })}
      </div>
    </>
  );
}

export const MultiSelectFilter = ({ label, ...choices }: MultiSelectFilterProps) => (
  <Popover>
    <PopoverTrigger asChild>
      <Button kind="quiet" trailing={<ChevronDown className="size-3" />} className="px-2!">
        <span className="flex items-center gap-1.5">
          {label}
          {choices.chosen.length > 0 && <Count>{choices.chosen.length}</Count>}
        </span>
      </Button>
    </PopoverTrigger>
    <PopoverContent aria-label={label} onKeyDown={moveFocus} className="flex max-h-80 max-w-72 min-w-44 flex-col p-1">
      <Choices {...choices} />
    </PopoverContent>
  </Popover>
);
