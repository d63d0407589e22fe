// Where a row of the inbox leads.
import { sourceOf } from '../../api/source.js';
import { markWikiNoticeRead } from '../../api/wiki-notices.js';
import { openTaskTab } from '../../shared/tabs/open-task.js';
import { openWikiPageTab } from '../../shared/tabs/open-wiki-page.js';
import { openHomeChat } from '../../stores/chat/home-chat.js';
import { useInbox, type InboxItem, type InboxTask } from '../../stores/inbox.js';
import { terminalOfProcess } from '../../stores/terminal-sessions.js';
import { useWorkbench } from '../../stores/workbench.js';

export const openInboxTask = ({ taskId, title, source }: InboxTask): string => openTaskTab({ id: taskId, title }, source);

/** Opens the Agent Board, and resumes the session, if there is one, in the details pane. */
export function openAgentSession({ resume }: Pick<InboxItem, 'resume'>): void {
  const { openTab, setResumeTarget } = useWorkbench.getState();
  openTab({ kind: 'agents' });
  if (resume) setResumeTarget(resume);
}

/** The terminal tab that has the session open. What the agent asks stands there, and not in a copy beside the Agent Board. */
function agentTabId({ resume }: InboxItem): string | undefined {
  const terminal = resume?.pid && terminalOfProcess(resume.pid);
  return terminal ? useWorkbench.getState().tabs.find(({ id }) => `${terminal}::`.startsWith(`${id}::`))?.id : undefined;
}

function openAgent(item: InboxItem): void {
  const tabId = agentTabId(item);
  if (tabId) useWorkbench.getState().activateTab(tabId);
  else openAgentSession(item);
}

/** Marks the row read and opens what it points at. */
export function openInboxItem(item: InboxItem): void {
  const { id, source, chatId, wikiNotice, wiki, task } = item;
  const { markRead, settle } = useInbox.getState();
  markRead(id);
  if (wikiNotice) {
    settle(id, { wikiNotice: { ...wikiNotice, isRead: true } });
    markWikiNoticeRead(wikiNotice.id, wikiNotice.source).catch(() => {}); // the page opens all the same
  }

  if (chatId) openHomeChat(chatId);
  else if (wiki) openWikiPageTab({ id: wiki.docId, title: wiki.title }, sourceOf(wiki));
  else if (source === 'agent' || !task) openAgent(item);
  else openInboxTask(task);
}
