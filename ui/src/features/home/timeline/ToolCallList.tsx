/*
 * Shows the tool calls of a reply as rows that can be opened to see their input and output.
 * ToolCallList lets groupToolCalls decide which calls stand alone and which share a group, and a
 * group renders its rows only while it is open. The flag for a running turn is handed down
 * unchanged, since a call may keep the status "running" after its turn was stopped. Rows and
 * groups each keep their own open state, and the wording comes from the tool summaries.
 */
import { memo, useState, type ReactNode } from 'react';
import {
  ChevronRight,
  CircleAlert,
  Layers,
  ListChecks,
  MessageSquare,
  Pencil,
  Plus,
  Search,
  Terminal,
  Trash2,
  Wrench,
} from 'lucide-react';
import { shorten, withVisibleControls } from '#contract/text.js';
import { cx } from '../../../kit/cx.js';
import { Spinner } from '../../../kit/spinner.js';
import type { ToolPart } from '../../../stores/chat/records.js';
import {
  groupToolCalls,
  normalizeToolName,
  toolCallLabel,
  toolCallsSentence,
  toolGroupProgress,
  toolGroupSummary,
} from '../../../stores/chat/tool-summaries.js';

/**
 * The limit for the input only. The output is shown as it is in the call.
 */
const MAX_INPUT_CHARS = 1500;

/** The first pattern that matches the tool's name is used. */
const TOOL_ICONS: readonly [RegExp, ReactNode][] = [
  [/^shell$/, <Terminal key="shell" />],
  [/comment/, <MessageSquare key="comment" />],
  [/checklist/, <ListChecks key="checklist" />],
  [/^(create|add)_/, <Plus key="create" />],
  [/^delete_/, <Trash2 key="delete" />],
  [/^(update|set|rename|reorder|complete|start|assign|link)_/, <Pencil key="edit" />],
  [/^(list|get|search)_/, <Search key="search" />],
];

/**
 * The row extends 6px beyond the text column on both sides, hence the 12px in its width. The
 * padding of 6px moves its content back in line with the column, and only the hover colour reaches
 * further.
 */
const rowLook = '-mx-1.5 flex w-[calc(100%+12px)] items-start gap-2 rounded-md px-1.5 py-0.5 text-left [&>svg]:mt-[3px]';
const rowButton = 'group/call transition-colors focus-inset hover:bg-hover';
const panelText = 'max-h-64 overflow-y-auto px-3 py-2 font-mono text-sm whitespace-pre-wrap wrap-anywhere focus-inset';

/**
 * A failure comes first, then the spinner, then the icon of the tool. In the table, a normalized
 * name like add_comment gets the comment icon, since that pattern stands before the one for add_.
 */
function iconOf({ name, status }: ToolPart, live: boolean): ReactNode {
  if (status === 'error') return <CircleAlert />;
  // After a turn was stopped, its calls never end, so they have no spinner.
  if (status === 'running' && live) return <Spinner />;
  return TOOL_ICONS.find(([pattern]) => pattern.test(normalizeToolName(name)))?.[1] ?? <Wrench />;
}

/**
 * The input must not be undefined, as JSON.stringify would then return no string. ToolCallRow
 * checks this before the call.
 */
const inputText = (input: unknown): string => shorten(JSON.stringify(input, null, 2), MAX_INPUT_CHARS);

/**
 * Because of memo, a row is rendered again only for another call object, another live flag or its
 * own state. A changed call therefore has to be a new object.
 */
const ToolCallRow = memo(function ToolCallRow({ call, live }: { call: ToolPart; live: boolean }) {
  const [open, setOpen] = useState(false);
  const look = cx(rowLook, call.status === 'error' ? 'text-destructive' : 'text-muted-foreground');
  const line = (
    <>
      {iconOf(call, live)}
      <span className={cx('min-w-0', open ? 'wrap-anywhere' : 'truncate')}>{withVisibleControls(toolCallLabel(call))}</span>
    </>
  );
  // Without an input and an output there is nothing to open, so the row is no button. An input of
  // null still counts as one.
  if (call.input === undefined && !call.output) return <div className={look}>{line}</div>;
  return (
    <div>
      <button type="button" aria-expanded={open} onClick={() => setOpen(!open)} className={cx(look, rowButton)}>
        {line}
        <ChevronRight
          className={open ? 'rotate-90' : 'opacity-0 group-hover/call:opacity-100 group-focus-visible/call:opacity-100'}
        />
      </button>
      {open && (
        <div className="mt-1 mb-2 ml-5.5 divide-y overflow-hidden rounded-lg border bg-well">
          {call.input !== undefined && <pre className={panelText}>{withVisibleControls(inputText(call.input))}</pre>}
          {call.output && <pre className={cx(panelText, 'text-muted-foreground')}>{withVisibleControls(call.output)}</pre>}
        </div>
      )}
    </div>
  );
});

interface CallsProps {
  calls: readonly ToolPart[];
  /** Their turn is still running. */
  live: boolean;
}

/**
 * When a turn was stopped, the group loses its spinner but keeps the count, such as "2 of 3",
 * which shows that a call did not finish.
 */
function ToolCallGroup({ calls, live }: CallsProps) {
  const [open, setOpen] = useState(false);
  const { done, total, running } = toolGroupProgress(calls);
  return (
    <div>
      <button
        type="button"
        aria-expanded={open}
        onClick={() => setOpen(!open)}
        className={cx(rowLook, rowButton, 'text-muted-foreground')}
      >
        {running && live ? <Spinner /> : <Layers />}
        <span className="truncate">{toolCallsSentence(calls) || toolGroupSummary(calls)}</span>
        <ChevronRight className={cx(open && 'rotate-90')} />
        {running && <span className="ml-auto flex-none text-sm leading-5 tabular-nums">{`${done} of ${total}`}</span>}
      </button>
      {open && (
        <div className="ml-2 flex flex-col gap-px border-l pl-3">
          {calls.map(call => (
            <ToolCallRow key={call.id} call={call} live={live} />
          ))}
        </div>
      )}
    </div>
  );
}

/**
 * The first call's id is the key of a group, so the group stays open when more calls are added to
 * its end.
 */
export const ToolCallList = ({ calls, live }: CallsProps) => (
  <div className="flex flex-col gap-px">
    {groupToolCalls(calls).map(item =>
      item.type === 'single' ? (
        <ToolCallRow key={item.call.id} call={item.call} live={live} />
      ) : (
        <ToolCallGroup key={item.calls[0]!.id} calls={item.calls} live={live} />
      ),
    )}
  </div>
);
