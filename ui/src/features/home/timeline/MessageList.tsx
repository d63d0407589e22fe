// The messages of one chat. Its id has to be the component's key, since the scroll position and open parts belong to one chat.
import { useEffect, useLayoutEffect, useRef, useState, type UIEvent } from 'react';
import { useInSight } from '../../../api/poll.js';
import { cx } from '../../../kit/cx.js';
import { ScrollArea } from '../../../kit/scroll-area.js';
import type { HomeChat } from '../../../stores/chat/records.js';
import { wikiSourceOf } from '../../../stores/chat/wiki-source.js';
import { useWorkbench } from '../../../stores/workbench.js';
import { AssistantMessage, UserMessage } from './messages.js';

const FOLLOW_DISTANCE = 80;
const MESSAGES_PER_STEP = 12;

/** How many of the oldest messages are not rendered yet. A long chat shows its end at once, and adds the rest in steps. */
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
  const { messages, running } = chat;
  const backlog = useBacklog(messages.length);
  const inSight = useInSight();
  const source = useWorkbench(wikiSourceOf(chat));
  const viewport = useRef<HTMLDivElement>(null);
  const follow = useRef(true);
  const last = useRef({ top: 0, width: 0 });

  function onScroll({ currentTarget: { scrollHeight, scrollTop, clientHeight, clientWidth } }: UIEvent<HTMLElement>) {
    // The event for our own scrolling comes one frame late, when there may be more text. So only scrolling up counts as the
    // user's. With another width, as beside a side chat, the browser has moved the text.
    const isUsers = scrollTop < last.current.top && clientWidth === last.current.width;
    if (scrollHeight - scrollTop - clientHeight < FOLLOW_DISTANCE) follow.current = true;
    else if (isUsers) follow.current = false;
    last.current = { top: scrollTop, width: clientWidth };
  }

  // After sending a message, the user wants to see it and the reply. A follow-up is sent automatically and without a pause
  // between the turns, while the user may be reading further up.
  useLayoutEffect(() => {
    if (running) follow.current = true;
  }, [running]);

  useLayoutEffect(() => {
    const list = viewport.current;
    if (!list || !inSight) return;
    const toBottom = () => {
      if (!follow.current) return;
      list.scrollTop = list.scrollHeight;
      last.current.top = list.scrollTop;
    };
    toBottom();
    // The list also becomes smaller when the composer below it grows.
    const observer = new ResizeObserver(toBottom);
    observer.observe(list);
    return () => observer.disconnect();
  }, [messages, backlog, inSight]);

  return (
    <ScrollArea className="flex-1" viewportRef={viewport} viewportProps={{ onScroll, role: 'region', 'aria-label': 'Messages' }}>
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
