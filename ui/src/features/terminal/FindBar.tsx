import { useState, type KeyboardEvent, type Ref } from 'react';
import { ArrowDown, ArrowUp, X } from 'lucide-react';
import { IconButton } from '../../kit/icon-button.js';
import { TextField } from '../../kit/text-field.js';
import { matchesBinding } from '../../shared/shortcuts/dispatch.js';
import type { SearchDirection } from './terminal-search.js';
import type { Widget } from './widget.js';

export interface FindBarProps {
  widget: Widget;
  fieldRef: Ref<HTMLInputElement>;
  text: string;
  onText: (text: string) => void;
  onClose: () => void;
}

export function FindBar({ widget: { terminal, search }, fieldRef, text, onText, onClose }: FindBarProps) {
  const [nothingFound, setNothingFound] = useState(false);

  function clear(): void {
    search.clear();
    setNothingFound(false);
  }
  function find(direction: SearchDirection, wanted = text): void {
    if (wanted) search.find(wanted, direction, found => setNothingFound(!found));
    else clear();
  }
  function close(): void {
    clear();
    onClose();
    terminal.focus();
  }
  function onFieldKey(event: KeyboardEvent<HTMLInputElement>): void {
    if (event.nativeEvent.isComposing) return;
    if (matchesBinding('terminal.find', event)) event.currentTarget.select();
    else if (event.key === 'Enter') find(event.shiftKey ? 'previous' : 'next');
    else return;
    event.preventDefault();
  }

  return (
    <div
      role="search"
      onKeyDown={event => event.key === 'Escape' && close()}
      className="absolute top-1.5 right-4 z-20 flex w-80 max-w-[calc(100%-24px)] items-center gap-0.5 rounded-lg bg-raised p-1 shadow-float"
    >
      <TextField
        ref={fieldRef}
        size="sm"
        placeholder="Find"
        aria-label="Find in terminal"
        aria-invalid={nothingFound || undefined}
        spellCheck={false}
        value={text}
        onChange={({ target }) => {
          onText(target.value);
          find('here', target.value);
        }}
        onKeyDown={onFieldKey}
        trailing={
          <span role="status" className="flex-none text-xs text-destructive">
            {nothingFound && 'No results'}
          </span>
        }
        className="mr-0.5"
      />
      <IconButton label="Previous match" shortcut="Shift+Enter" size="sm" icon={<ArrowUp />} onClick={() => find('previous')} />
      <IconButton label="Next match" shortcut="Enter" size="sm" icon={<ArrowDown />} onClick={() => find('next')} />
      <IconButton label="Close find" shortcut="Esc" size="sm" icon={<X />} onClick={close} />
    </div>
  );
}
