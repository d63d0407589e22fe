/*
 * Renders the two kinds of message in a chat: what the user wrote, and the reply of the agent. A
 * reply is split into its work and its answer, and the items of the work go to the component for
 * their kind. While the reply is pending, all of its work is visible. Afterwards the work is
 * folded behind a button, except for a question card whose text was not sent. That card is found
 * in the drafts store, under the key that PromptCard uses for writing.
 */
import { memo, useState, type ReactNode } from 'react';
import { ChevronRight, CircleAlert, GitFork } from 'lucide-react';
import { usePoll } from '../../../api/poll.js';
import type { Source } from '../../../api/source.js';
import { cx } from '../../../kit/cx.js';
import { IconButton } from '../../../kit/icon-button.js';
import { Spinner } from '../../../kit/spinner.js';
import { ChatMarkdown } from '../../../shared/markup/ChatMarkdown.js';
import { CopyButton } from '../../../shared/markup/CopyButton.js';
import { WikiRefText } from '../../../shared/markup/wiki-refs.js';
import type { ChatMessage, MessagePart } from '../../../stores/chat/records.js';
import { answerDraft } from '../../../stores/chat/thread-drafts.js';
import { textsOf } from '../../../stores/chat/transcript.js';
import { useDrafts } from '../../../stores/drafts.js';
import { formatElapsed, formatMessageTime } from '../chat-times.js';
import { PromptCard } from './PromptCard.js';
import { splitReply, timelineItems, type TimelineItem } from './reply.js';
import { ToolCallList } from './ToolCallList.js';

const COPY_LABEL = 'Copy message';

/** It extends into the gap below its message, so that its reserved space does not make the gap larger. */
const Footer = ({ children }: { children: ReactNode }) => (
  <div className="-mb-4 flex h-7 items-center gap-0.5 text-xs text-muted-foreground tabular-nums opacity-0 transition-opacity group-focus-within/message:opacity-100 group-hover/message:opacity-100">
    {children}
  </div>
);

interface MessageProps {
  message: ChatMessage;
  /** The server of the wiki pages to which the thread refers. */
  source: Source;
}

interface UserMessageProps extends MessageProps {
  /**
   * Undefined hides the button. MessageList passes no function while the chat is running.
   */
  onFork: ((messageId: string) => void) | undefined;
}

/**
 * The memo only helps if the caller passes the same onFork function each time, since a new one
 * renders the message again.
 */
export const UserMessage = memo(function UserMessage({ message, source, onFork }: UserMessageProps) {
  // The same joined text is displayed and copied, with one line break between two parts.
  const text = textsOf(message.parts).join('\n');
  return (
    <div data-message-role="user" className="group/message relative flex flex-col items-end">
      <h2 className="sr-only">You</h2>
      <p dir="auto" className="max-w-4/5 rounded-xl bg-muted px-3 py-2 wrap-anywhere whitespace-pre-wrap select-text">
        <WikiRefText text={text} source={source} />
      </p>
      <Footer>
        <span className="px-1">{formatMessageTime(message.at)}</span>
        {onFork && <IconButton size="sm" label="Fork from here" icon={<GitFork />} onClick={() => onFork(message.id)} />}
        <CopyButton label={COPY_LABEL} text={text} />
      </Footer>
    </div>
  );
});

/**
 * A component of its own, so that only this line is rendered again each second and not the whole
 * reply.
 */
function WorkingFor({ since }: { since: string }) {
  // Date.now is passed as a function, so React calls it only for the first render.
  const [now, setNow] = useState(Date.now);
  usePoll(() => setNow(Date.now()), { every: 1000 });
  return <p className="text-muted-foreground tabular-nums">Working for {formatElapsed(now - Date.parse(since))}</p>;
}

/** The text of a card that the agent has closed while the user was writing the answer. */
function useUnsentAnswer(chatId: string, parts: readonly MessagePart[]): string | undefined {
  // The newest card with a draft wins. What counts is that the key exists, whatever the draft
  // contains. The selector returns an id, which stays equal while other drafts change, so typing
  // elsewhere does not render the message again.
  const cards = parts.filter(part => part.kind === 'prompt');
  return useDrafts(({ drafts }) => cards.findLast(({ id }) => answerDraft(chatId, id) in drafts)?.id);
}

interface TimelineItemsProps extends Pick<MessageProps, 'source'> {
  chatId: string;
  items: readonly TimelineItem[];
  isShown: (item: TimelineItem) => boolean;
  live: boolean;
}

/**
 * Turns each item of the work into the view for its kind. Items of the kinds not named here are
 * shown as small muted text, such as a notice.
 */
const TimelineItemsView = ({ chatId, items, isShown, live, source }: TimelineItemsProps) =>
  // items are only added at the end, so their position identifies them
  items.map((item, index) => {
    // Hidden items are skipped here and not filtered out before, since that would shift the
    // positions. A card at position 3 keeps the key 3 when the steps around it are folded, so it
    // stays mounted and its field keeps the focus.
    if (!isShown(item)) return null;
    if (item.kind === 'tools') return <ToolCallList key={index} calls={item.calls} live={live} />;
    if (item.kind === 'prompt') return <PromptCard key={index} chatId={chatId} part={item} />;
    if (item.kind === 'text') return <ChatMarkdown key={index} text={item.text} source={source} streaming={live} />;
    return (
      <p key={index} className="text-sm wrap-anywhere whitespace-pre-wrap text-muted-foreground select-text">
        {item.text}
      </p>
    );
  });

interface AssistantMessageProps extends MessageProps {
  chatId: string;
  /** This is the last message. */
  isLast: boolean;
}

/**
 * The open state matters only after the turn, as a pending reply shows its work anyway. It starts
 * as false, so the work folds as soon as pending ends.
 */
export const AssistantMessage = memo(function AssistantMessage({ chatId, message, source, isLast }: AssistantMessageProps) {
  const [open, setOpen] = useState(false);
  // A reply without doneAt has no known duration, so its button says only "Worked".
  const { parts, at, doneAt, pending = false, thinking, error } = message;
  // In the test, a text before the tool calls belongs to the work, and the text after them is the
  // answer, which stays visible when the work is folded.
  const { work, answer } = splitReply(parts);
  const items = timelineItems(work);
  // Earlier messages pass an empty list and so find no card. A forgotten draft stays in sight only
  // until another message follows.
  const unsentId = useUnsentAnswer(chatId, isLast ? parts : []);
  // If two cards of a finished reply have drafts, only the newest is shown while the work is
  // folded. Opening the work shows both.
  const isShown = (item: TimelineItem) => pending || open || (item.kind === 'prompt' && item.id === unsentId);
  return (
    <div data-message-role="assistant" className="group/message flex flex-col gap-2">
      {pending && <WorkingFor since={at} />}
      {!pending && items.length > 0 && (
        <button
          type="button"
          aria-expanded={open}
          onClick={() => setOpen(!open)}
          className="flex items-center gap-1 self-start rounded-sm text-muted-foreground transition-colors hover:text-foreground"
        >
          {doneAt ? `Worked for ${formatElapsed(Date.parse(doneAt) - Date.parse(at))}` : 'Worked'}
          <ChevronRight className={cx('transition-transform', open && 'rotate-90')} />
        </button>
      )}
      <TimelineItemsView chatId={chatId} items={items} isShown={isShown} live={pending} source={source} />
      {pending && thinking && (
        <p className="flex items-center gap-2 text-muted-foreground">
          <Spinner />
          <span className="animate-breathe">Thinking</span>
        </p>
      )}
      {answer && (
        <div className={cx(!pending && Boolean(error) && 'mb-2')}>
          <ChatMarkdown text={answer} source={source} streaming={pending} />
          {!pending && (
            <Footer>
              <span className="-ml-1.5 flex">
                <CopyButton label={COPY_LABEL} text={answer} />
              </span>
              {formatMessageTime(doneAt ?? at)}
            </Footer>
          )}
        </div>
      )}
      {error && (
        <p className="flex gap-2 text-destructive select-text">
          <CircleAlert className="mt-[3px]" />
          <span className="min-w-0 wrap-anywhere whitespace-pre-wrap">{error}</span>
        </p>
      )}
    </div>
  );
});
