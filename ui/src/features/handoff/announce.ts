// Tells the user about a handoff, by a row in the inbox and a notification, and offers or starts an agent.
import { HANDOFF_TITLE_PREFIX, type HandoffRecord } from '#contract/handoff-text.js';
import { handoffSenderLabel } from '../../api/handoffs.js';
import { toast, UNTIL_DISMISSED } from '../../kit/toaster.js';
import { useHandoffSettings } from '../../stores/handoff-settings.js';
import { firstToldAt, useInbox, type InboxEvent, type MergedPullRequest } from '../../stores/inbox.js';
import { isStarting } from '../agent-work/index.js';
import { PICKUP_TOAST_MS, startAction, startAgentFromInboxItem, taskStartKeyOf } from './pick-up.js';

const rowOf = (id: string) => useInbox.getState().items.find(item => item.id === id);

export function handoffInboxItem(record: HandoffRecord, merged?: MergedPullRequest): InboxEvent {
  const { source, itemId, taskId, taskKey: key, pageId, pageTitle } = record;
  const id = `handoff-${merged ? 'merged-' : ''}${source}-${itemId}`;
  const taskTitle = pageTitle.replace(HANDOFF_TITLE_PREFIX, '').replace(`${key} `, '') || key;
  return {
    id,
    source: 'handoff',
    title: merged
      ? `Pull request #${merged.number} merged: ${key} is ready to deploy`
      : `${handoffSenderLabel(record)} handed ${key} to you: ${record.stateLabel}`,
    body: record.nextStep,
    at: firstToldAt(id) ?? Date.now(),
    attention: true,
    ...(taskId && { task: { taskId, key, title: taskTitle, source } }),
    wiki: { docId: pageId, title: pageTitle || `Handoff ${key}`, source },
    handoff: { ...record, merged },
  };
}

/** With `askOnly`, no agent starts by itself, even if the settings allow it. */
export function announceHandoff(item: InboxEvent, askOnly: boolean): void {
  const { id, title, body = '' } = item;
  window.qv.notify.show({ title, body, target: { view: 'inbox', itemId: id } }).catch(() => {}); // the row is there even if this fails
  const { pickup } = useHandoffSettings.getState();
  if (pickup === 'off' || !rowOf(id)) return;

  // While another agent is starting on the task, this start would be ignored, and a click on the offer does not count.
  const isHeldBack = isStarting(id, taskStartKeyOf(item));
  if (pickup === 'auto' && !askOnly && !isHeldBack) return void startAgentFromInboxItem(item, { inBackground: true });
  const stay = isHeldBack ? UNTIL_DISMISSED : { duration: PICKUP_TOAST_MS };
  toast(title, { id, description: body, action: startAction(item), ...stay });
}
