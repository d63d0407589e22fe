// Opens what a row of the inbox is about.
import { sourceOf } from '../../api/source.js';
import { markWikiNoticeRead } from '../../api/wiki-notices.js';
import { openTaskTab } from '../../shared/tabs/open-task.js';
import { openWikiPageTab } from '../../shared/tabs/open-wiki-page.js';
import { openHomeChat } from '../../stores/chat/home-chat.js';
import { useInbox, type InboxItem, type InboxTask } from '../../stores/inbox.js';
import { showAgent, showProcess, useWorkbench } from '../../stores/workbench.js';

export const openInboxTask = ({ taskId, title, source }: InboxTask): string => openTaskTab({ id: taskId, title }, source);

/**
 * Opens the terminal tab with the agent's session, since a copy would lack the agent's question. Without such a tab, opens the
 * session in the details pane of the Agent Board.
 */
export function openAgent({ resume, tabId }: InboxItem): void {
  const { tabs, openTab, setResumeTarget } = useWorkbench.getState();
  if (showProcess(resume?.pid)) return;
  if (!resume && tabId && tabs.some(({ id }) => id === tabId)) return showAgent(tabId);
  openTab({ kind: 'agents' });
  setResumeTarget(resume ?? null); // otherwise the details pane would show another row's session
}

/** Marks the row read and opens what it points at. */
export function openInboxItem(item: InboxItem): void {
  const { id, source, chatId, wikiNotice, wiki, task } = item;
  useInbox.getState().markRead(id);
  if (wikiNotice) markWikiNoticeRead(wikiNotice.id, wikiNotice.source).catch(() => {}); // the page opens even if this fails

  if (chatId) openHomeChat(chatId);
  else if (wiki) openWikiPageTab({ id: wiki.docId, title: wiki.title }, sourceOf(wiki));
  else if (source === 'agent' || !task) openAgent(item);
  else openInboxTask(task);
}
