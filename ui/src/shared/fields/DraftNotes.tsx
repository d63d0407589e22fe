// Notes above or below a text that is not saved yet.
import type { ReactNode } from 'react';
import { TriangleAlert, X } from 'lucide-react';
import { Button } from '../../kit/button.js';
import { Callout } from '../../kit/callout.js';
import { IconButton } from '../../kit/icon-button.js';
import { Spinner } from '../../kit/spinner.js';
import type { NewerValue } from '../../stores/drafts.js';
import type { UnsavedEntry } from './use-entries.js';

/** For a draft that may be saved already, in whole or in part, as no answer came. Sent again, it could be saved twice. */
export const UnsureNote = ({ shown, what }: { shown: boolean; what: string }) =>
  shown && (
    <Callout tone="warning" icon={<TriangleAlert />}>
      The last try broke off, so {what} may be saved already. Look before you send it again.
    </Callout>
  );

interface EarlierTextProps {
  text: string;
  /** What has happened since, such as "before the last commit". */
  when: string;
  onUse: () => void;
  onDiscard: () => void;
}

/** Offers a text that was written before the record changed. */
export const EarlierText = ({ text, when, onUse, onDiscard }: EarlierTextProps) => (
  <Callout
    action={
      <>
        {/* The text field keeps the focus, as this button disappears. */}
        <Button size="sm" onMouseDown={event => event.preventDefault()} onClick={onUse}>
          Use it
        </Button>
        <Button size="sm" kind="quiet" onClick={onDiscard}>
          Discard
        </Button>
      </>
    }
  >
    <p>You wrote this {when}:</p>
    <p dir="auto" className="line-clamp-3 whitespace-pre-line text-muted-foreground">
      {text}
    </p>
  </Callout>
);

interface NewerValueNoteProps {
  newer: Pick<NewerValue<unknown>, 'keepOwn' | 'takeSaved'> | undefined;
  /** What has changed, such as "the description". */
  what: string;
  /** The text that is saved now. */
  children: ReactNode;
}

/** Somebody has saved the same text since the user began to change it. The user decides which one to keep. */
export const NewerValueNote = ({ newer, what, children }: NewerValueNoteProps) =>
  newer && (
    <Callout
      tone="warning"
      icon={<TriangleAlert />}
      action={
        <>
          <Button size="sm" onClick={newer.takeSaved}>
            Use the saved text
          </Button>
          {/* The text keeps the focus, as this button disappears. */}
          <Button size="sm" onMouseDown={event => event.preventDefault()} onClick={newer.keepOwn}>
            Keep mine
          </Button>
        </>
      }
    >
      <p>Somebody has changed {what} since you began. Saved by now:</p>
      <div className="max-h-40 overflow-y-auto text-muted-foreground">{children}</div>
    </Callout>
  );

interface UnsavedEntriesProps<T> {
  entries: readonly UnsavedEntry<T>[];
  textOf: (value: T) => string;
}

/** What was added to a list and is not saved yet. */
export const UnsavedEntries = <T,>({ entries, textOf }: UnsavedEntriesProps<T>) =>
  entries.length > 0 && (
    <ul aria-label="Not saved yet">
      {entries.map(({ key, value, isSending, isUnsure, retry, discard }) => (
        <li key={key} className="flex min-h-8 items-center gap-2 px-1 text-muted-foreground">
          <span dir="auto" className="min-w-0 flex-1 wrap-anywhere select-text">
            {textOf(value)}
          </span>
          {isSending && <Spinner />}
          {isUnsure && <span className="text-warning-text">May be saved already</span>}
          {!isSending && (
            <>
              <Button size="sm" onClick={retry}>
                Try again
              </Button>
              <IconButton size="sm" label="Discard" icon={<X />} onClick={discard} />
            </>
          )}
        </li>
      ))}
    </ul>
  );
