/*
 * Shows the review notes collected on a diff and sends them to the chat, to an agent or to the
 * task as a comment. The list belongs to the parent, so the panel changes it only through
 * `setNotes`. Each way formats the notes as one numbered text, hands it over and then takes what
 * was handed over off the list. The chat way runs at once and may send only the first part of the
 * list. The other two wait for a call to finish and keep the notes if it throws.
 */
import { useState } from 'react';
import { MessageSquarePlus, MessagesSquare } from 'lucide-react';
import { MAX_CONTEXT_CHARS, MAX_CONTEXT_ITEMS } from '#contract/chat.js';
import { counted } from '#contract/counted.js';
import { promptData, promptName, PROMPT_DATA_RULE } from '#contract/prompt-data.js';
import type { TaskIdentity } from '#contract/task.js';
import { withVisibleControls } from '#contract/text.js';
import type { AgentTool } from '#contract/tools.js';
import { sentenceOf } from '../../../api/sentence.js';
import type { TaskDetail } from '../../../api/task-detail.js';
import { addPlainComment } from '../../../api/tasks.js';
import { Button } from '../../../kit/button.js';
import { toast } from '../../../kit/toaster.js';
import { useSaving } from '../../../shared/fields/use-saving.js';
import { writeToChat } from '../../../shared/tabs/write-to-chat.js';
import { contextChips } from '../../../stores/chat/context-chips.js';
import { startAgentWithRequest } from '../../agent-work/index.js';
import { AgentMenu } from '../AgentMenu.js';
import { taskLabel } from '../task-label.js';
import { RemoveNoteButton } from './note-rows.js';
import { MAX_REVIEW_NOTES, fitReviewNotes, formatReviewNotes } from './review-notes.js';
import type { NoteList } from './use-line-notes.js';

/**
 * What the parent hands down to the changes view, which passes it on whole to the panel.
 */
export interface Review extends NoteList {
  task: TaskDetail;
  identity: TaskIdentity;
  /** The task's checkout, in which an agent gets the notes. */
  cwd: string | null;
  /** Called when another tab has come to the front. */
  onLeave: () => void;
}

const CHAT_FULL = `The chat already holds ${MAX_CONTEXT_ITEMS} context items. Send or remove some first.`;
const NO_ROOM = `The chat context can hold ${MAX_CONTEXT_CHARS} characters and has no room for these notes. Send or remove the queued items first.`;

/**
 * The notes so far, and the three ways to send them. Stays mounted without notes, since the last ones are removed before the
 * agent that gets them is in front.
 */
export function ReviewNotesPanel({ notes, setNotes, task, identity, cwd, branch, onLeave }: Review & { branch: string }) {
  // The comment and the agent start have separate flags, so that one being busy does not block the
  // other.
  const [posting, setPosting] = useState(false);
  const [starting, startAgent] = useSaving();
  const label = taskLabel(identity);

  // Runs without waiting, so it can replace the list by `dropped` directly. The async ways need
  // `removeSent` instead.
  function sendToChat() {
    const chips = contextChips();
    if (chips.length >= MAX_CONTEXT_ITEMS) return void toast.error(CHAT_FULL);
    // Characters left beside the queued items: with a maximum of 1000 and items of 300 and 500,
    // the budget is 200. At zero or less no note fits, and the check of `text` below refuses.
    const budget = chips.reduce((room, chip) => room - chip.text.length, MAX_CONTEXT_CHARS);
    // Notes are dropped from the end. If 3 of 5 notes fit, `text` holds the first three and
    // `dropped` the last two, so the label counts 5 - 2 = 3.
    const { text, dropped } = fitReviewNotes(notes, `Code review notes on ${branch} (${label}):`, budget);
    if (!text) return void toast.error(NO_ROOM);
    writeToChat({ source: 'diff', label: counted(notes.length - dropped.length, 'review note'), text });
    setNotes(dropped);
    if (dropped.length > 0)
      toast.warning(`${counted(dropped.length, 'note')} did not fit in the chat context and stayed in the list.`);
    onLeave();
  }

  /** Notes that were written meanwhile have not been sent, so they stay. */
  const removeSent = () => setNotes(now => now.filter(note => !notes.includes(note)));

  // `notes` is the array of the render in which the agent was picked, so the prompt and
  // `removeSent` mean the same notes however long the start takes.
  async function sendToAgent(agent: AgentTool) {
    const header = `Address these code review notes on branch ${promptName(branch)} for task ${promptName(label)} ${promptData(identity.title)}. Change only what the notes ask, then commit. ${PROMPT_DATA_RULE}`;
    const request = { title: `${agent.name} review ${label}`, prompt: formatReviewNotes(notes, header), checkout: cwd };
    const start = async () => {
      await startAgentWithRequest(agent, task, request);
      removeSent();
    };
    // Skipped on a falsy answer, so that the user stays with the list.
    if (await startAgent(start)) onLeave();
  }

  // All notes go into the comment, as there is no budget here. They leave the list only after
  // `addPlainComment` has resolved.
  async function postOnTask() {
    setPosting(true);
    try {
      await addPlainComment(task.id, formatReviewNotes(notes, `Code review notes on ${branch}:`), task.source);
      toast.success('Review notes posted on the task');
      removeSent();
    } catch (e) {
      toast.error(`Could not post the review notes: ${sentenceOf(e)}`);
    }
    // Reached on both outcomes, as the catch does not throw again.
    setPosting(false);
  }

  // Must stay below the hooks, which React needs in the same order on each render.
  if (notes.length === 0) return null;
  return (
    <section aria-label="Review notes" className="flex flex-none flex-col gap-1 rounded-md border bg-well py-1.5 pr-1.5 pl-3">
      <header className="flex flex-wrap items-center gap-1.5">
        <h3 className="font-medium">
          {counted(notes.length, 'review note')}
          {notes.length >= MAX_REVIEW_NOTES && ` (at most ${MAX_REVIEW_NOTES})`}
        </h3>
        <Button size="sm" kind="quiet" className="mr-auto" onClick={() => setNotes([])}>
          Clear
        </Button>
        <Button size="sm" icon={<MessagesSquare />} onClick={sendToChat}>
          Send to chat
        </Button>
        <AgentMenu label="Send to agent terminal" busy={starting} onPick={agent => void sendToAgent(agent)} />
        <Button size="sm" icon={<MessageSquarePlus />} busy={posting} onClick={() => void postOnTask()}>
          Add as task comment
        </Button>
      </header>
      <ul className="max-h-24 overflow-y-auto">
        {notes.map(note => (
          <li key={note.id} className="flex h-6 items-center gap-2">
            <span className="max-w-1/2 flex-none truncate font-mono text-sm text-muted-foreground">{`${withVisibleControls(note.path)}:${note.line}`}</span>
            <span title={note.text} className="min-w-0 flex-1 truncate">
              {note.text}
            </span>
            <RemoveNoteButton onRemove={() => setNotes(old => old.filter(other => other !== note))} />
          </li>
        ))}
      </ul>
    </section>
  );
}
