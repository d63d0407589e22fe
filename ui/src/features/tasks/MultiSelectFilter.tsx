/*
 * Draws a button that opens a list of checkboxes, with a count beside the label while something is
 * chosen. The parent owns the choice: a tick builds a new array from `chosen` and hands it to
 * `onChange`, and the boxes change when that array comes back as a prop.
 */
import type { KeyboardEvent } from 'react';
import { ChevronDown } from 'lucide-react';
import { Count, Dot } from '../../kit/badge.js';
import { Button } from '../../kit/button.js';
import { Checkbox } from '../../kit/checkbox.js';
import { Popover, PopoverContent, PopoverTrigger } from '../../kit/popover.js';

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

/** The arrow keys move between the checkboxes, so that a long list is only one stop of the Tab key. */
function moveFocus(event: KeyboardEvent<HTMLElement>) {
  // Other keys give undefined and keep their usual effect.
  const step = { ArrowDown: 1, ArrowUp: -1 }[event.key];
  if (!step) return;
  const boxes = [...event.currentTarget.querySelectorAll<HTMLElement>('[role=checkbox]')];
  // The remainder and `at` wrap around both ends: with 3 boxes, down from the last gives 3 % 3 =
  // 0, the first, and up from the first gives -1, which `at` reads as the last. An empty list
  // gives undefined, and nothing is focused.
  boxes.at((boxes.indexOf(document.activeElement as HTMLElement) + step) % boxes.length)?.focus();
  // Otherwise the arrow key would also scroll the popover.
  event.preventDefault();
}

export const MultiSelectFilter = ({ label, options, chosen, onChange }: MultiSelectFilterProps) => (
  <Popover>
    <PopoverTrigger asChild>
      <Button kind="quiet" trailing={<ChevronDown className="size-3" />} className="px-2!">
        <span className="flex items-center gap-1.5">
          {label}
          {chosen.length > 0 && <Count>{chosen.length}</Count>}
        </span>
      </Button>
    </PopoverTrigger>
    <PopoverContent
      aria-label={label}
      onKeyDown={moveFocus}
      className="flex max-h-80 max-w-72 min-w-44 flex-col overflow-y-auto p-1"
    >
      {options.length === 0 && <p className="px-2 py-1 text-muted-foreground">No options</p>}
      {options.map(option => {
        // An option may carry its id as text, but `chosen` holds numbers, and `includes` would not
        // match '7' with 7.
        const value = Number(option.value);
        // Taking the value out first keeps it from appearing twice: with [3, 5], ticking 7 gives
        // [3, 5, 7] and unticking 3 gives [5].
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
    </PopoverContent>
  </Popover>
);
