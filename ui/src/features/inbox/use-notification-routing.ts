// Shows a desktop notification when a chat reply has ended, and opens the right place when any notification is clicked.
import { useEffect } from 'react';
import type { NotificationTarget } from '#contract/notify.js';
import { textOf } from '#contract/values.js';
import { openHomeChat } from '../../stores/chat/home-chat.js';
import { useInbox } from '../../stores/inbox.js';
import { useWorkbench } from '../../stores/workbench.js';
import { onFinishedReply, type FinishedReply } from './finished-reply.js';
import { openInboxItem } from './open-inbox-item.js';

/** The main process decides whether to show it, since only it knows whether the window has the focus. */
function notifyOfReply({ chatId, chatTitle, failure }: FinishedReply): void {
  const texts = failure
    ? { title: 'Chat reply failed', body: `${chatTitle}: ${failure}` }
    : { title: 'Chat reply ready', body: chatTitle };
  window.qv.notify.show({ ...texts, target: { view: 'home', chatId } }).catch(() => {});
}

function openTarget({ view, itemId, chatId }: NotificationTarget): void {
  const { openTab } = useWorkbench.getState();
  if (view === 'agents') return void openTab({ kind: 'agents' });
  if (view !== 'inbox') return openHomeChat(textOf(chatId));
  const item = useInbox.getState().items.find(({ id }) => id === itemId);
  if (item) openInboxItem(item);
  else openTab({ kind: 'inbox' });
}

export function useNotificationRouting(): void {
  useEffect(() => onFinishedReply(notifyOfReply), []);
  useEffect(() => window.qv.notify.onOpen(openTarget), []);
}
