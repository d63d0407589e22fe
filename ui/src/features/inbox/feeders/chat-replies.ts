import { useWorkbench } from '../../../stores/workbench.js';
import type { FinishedReply } from '../finished-reply.js';
import { upsert } from './rows.js';

function isLookingAtHome(): boolean {
  const { tabs, activeTabId, splitTabId } = useWorkbench.getState();
  return document.hasFocus() && tabs.some(({ id, kind }) => kind === 'home' && (id === activeTabId || id === splitTabId));
}

export function feedChatReply({ chatId, chatTitle, projectName, failure }: FinishedReply): void {
  if (!failure && isLookingAtHome()) return;
  upsert(
    {
      id: `chat-${chatId}`,
      source: 'chat',
      title: `${failure ? 'Reply failed' : 'Reply ready'}: ${chatTitle}`,
      body: failure ?? projectName,
      at: Date.now(),
      attention: failure !== null,
      chatId,
    },
    { renotify: true },
  );
}
