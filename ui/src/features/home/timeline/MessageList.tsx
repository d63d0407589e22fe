// One chat's messages. Give it the chat's id as its key: what is open and where it is scrolled belong to one chat.
import { useEffect, useLayoutEffect, useRef, useState, type KeyboardEvent, type UIEvent } from 'react';
import { useInSight } from '../../../api/poll.js';
import { cx } from '../../../kit/cx.js';
import { ScrollArea } from '../../../kit/scroll-area.js';
import type { HomeChat } from '../../../stores/chat/records.js';
import { wikiSourceOf } from '../../../stores/chat/wiki-source.js';
import { useWorkbench } from '../../../stores/workbench.js';
import { focusMessageBox } from '../composer/message-box.js';
import { AssistantMessage, UserMessage } from './messages.js';

const FOLLOW_DISTANCE = 80;
const MESSAGES_PER_STEP = 12;

/** How many of the oldest messages are not rendered yet. A long chat shows its end at once and fills in the rest in steps. */
function useBacklog(total: number): number {
  const [left, setLeft] = useState(Math.max(0, total - MESSAGES_PER_STEP));
  useEffect(() => {
    if (left === 0) return;
    const step = requestIdleCallback(() => setLeft(Math.max(0, left - MESSAGES_PER_STEP)), { timeout: 200 });
    return () => cancelIdleCallback(step);
  }, [left]);
  return left;
}

interface MessageListProps {
  chat: HomeChat;
  onFork?: (messageId: string) => void;
  compact?: boolean;
}

export function MessageList({ chat, onFork, compact = false }: MessageListProps) {
  const { messages } = chat;
  const backlog = useBacklog(messages.length);
  const inSight = useInSight();
  const source = useWorkbench(wikiSourceOf(chat));
  const viewport = useRef<HTMLDivElement>(null);
  const follow = useRef(true);
  const lastTop = useRef(0);

  function onScroll({ currentTarget: { scrollHeight, scrollTop, clientHeight } }: UIEvent<HTMLElement>) {
    // The event of our own scrolling comes a frame late, when the text may have grown again: only moving up lets go.
    if (scrollHeight - scrollTop - clientHeight < FOLLOW_DISTANCE) follow.current = true;
    else if (scrollTop < lastTop.current) follow.current = false;
    lastTop.current = scrollTop;
  }

  useLayoutEffect(() => {
    const list = viewport.current;
    if (!list || !inSight) return;
    const toBottom = () => {
      if (!follow.current) return;
      list.scrollTop = list.scrollHeight;
      lastTop.current = list.scrollTop;
    };
    toBottom();
    // The list also shrinks, when the composer under it grows.
    const observer = new ResizeObserver(toBottom);
    observer.observe(list);
    return () => observer.disconnect();
  }, [messages, backlog, inSight]);

  /** After a click into the text the keys scroll it, and whoever begins to write means the message box. */
  function onKeyDown(event: KeyboardEvent) {
    const { key, ctrlKey, metaKey, altKey, target, currentTarget } = event;
    if (target !== currentTarget || key.length !== 1 || key === ' ' || ctrlKey || metaKey || altKey) return;
    event.stopPropagation(); // it is no shortcut
    focusMessageBox(compact);
  }

  return (
    <ScrollArea
      className="flex-1"
      viewportRef={viewport}
      viewportProps={{ onScroll, onKeyDown, role: 'region', 'aria-label': 'Messages' }}
    >
      <div className={cx('mx-auto flex max-w-[48rem] flex-col gap-4', compact ? 'p-3 pb-5' : 'p-6 @max-[480px]:px-3')}>
        {messages
          .slice(backlog)
          .map(message =>
            message.role === 'user' ? (
              <UserMessage key={message.id} message={message} source={source} onFork={chat.running ? undefined : onFork} />
            ) : (
              <AssistantMessage
                key={message.id}
                chatId={chat.id}
                message={message}
                source={source}
                isLast={message === messages.at(-1)}
              />
            ),
          )}
      </div>
    </ScrollArea>
  );
}
