// How handoffs are stored in the wiki: on one page for each task, as action items whose text agents and screens read back.
import { cut } from './text.js';

export const HANDOFF_STATES = {
  needs_review: 'Needs review',
  changes_requested: 'Changes requested',
  ready_for_qa: 'Ready for QA',
  ready_to_merge: 'Ready to merge',
  merged: 'Merged',
  ready_to_deploy: 'Ready to deploy',
  /** Nothing is left to hand on. */
  done: 'Done',
};
export type HandoffState = keyof typeof HANDOFF_STATES;
export const HANDOFF_STATE_KEYS = Object.keys(HANDOFF_STATES) as HandoffState[];

export const HANDOFF_TITLE_PREFIX = 'Handoff: ';

/** The wiki accepts no longer titles. */
const TITLE_MAX = 255;
const ITEM_TEXT_MAX = 500;
/** A project's short name may contain spaces, as in "QA 2-14". */
const ITEM = /^Handoff \[([^\]]+)\] (\S+|.+?-\d+) from ([^:]+): ([\s\S]*)$/;
const AGENT_SEPARATOR = ' @ ';

export const handoffTitle = (taskKey: string, title: string) => cut(`${HANDOFF_TITLE_PREFIX}${taskKey} ${title}`, TITLE_MAX);

/** Removes the characters that separate the parts of an item's text. */
const nameInItem = (name: string) => name.replace(/[:[\]\s]+/g, ' ').trim();

/** The sender of a handoff: the first of the person's names that is not blank, and the agent if there is one. */
export function handoffSender(names: readonly (string | undefined)[], agent = ''): string {
  const person = names.map(name => nameInItem(name ?? '')).find(Boolean) ?? 'A teammate';
  return [person, nameInItem(agent)].filter(Boolean).join(AGENT_SEPARATOR);
}

export const handoffItemText = (state: HandoffState, taskKey: string, sender: string, nextStep: string) =>
  cut(`Handoff [${HANDOFF_STATES[state]}] ${taskKey} from ${sender}: ${nextStep}`, ITEM_TEXT_MAX);

export interface HandoffText {
  /** Null for a label that the app does not know. */
  state: HandoffState | null;
  stateLabel: string;
  taskKey: string;
  from: string;
  fromAgent: string | null;
  nextStep: string;
}

/** A handoff as the page reads it back from its action item. */
export interface HandoffRecord extends HandoffText {
  itemId: number;
  pageId: number;
  pageTitle: string;
  /** The name of the person it is handed to. */
  to: string | null;
  toUserId: number | null;
  dueDate: string | null;
  done: boolean;
  source: 'qd' | 'v4';
  /** The task that its page is linked to; missing where that was not looked up. */
  taskId?: number | null;
}

/** Null for any other action item. */
export function readHandoffItem(text: string | null | undefined): HandoffText | null {
  const [, stateLabel, taskKey, sender, nextStep] = ITEM.exec(text ?? '') ?? [];
  if (!stateLabel || !taskKey || !sender || nextStep === undefined) return null;
  const [from = '', ...agent] = sender.split(AGENT_SEPARATOR);
  return {
    state: HANDOFF_STATE_KEYS.find(key => HANDOFF_STATES[key] === stateLabel) ?? null,
    stateLabel,
    taskKey,
    from: from.trim(),
    fromAgent: agent.length > 0 ? agent.join(AGENT_SEPARATOR).trim() : null,
    nextStep: nextStep.trim(),
  };
}
