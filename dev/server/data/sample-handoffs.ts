// The handoff pages of the tasks that the sample's agents have worked on.
import { HANDOFF_STATES, handoffItemText, handoffTitle, type HandoffState } from '../../../src/contract/handoff-text.js';
import type { Id } from '../records.js';
import { ANN, BO, type SamplePage } from './sample-pages.js';

/**
 * Anybody who sends or gets a handoff needs an entry here, because both the From and the To line
 * take the name from it. CY has none.
 */
const NAMES: Record<Id, string> = { [ANN]: 'Ann Lee', [BO]: 'Bo Ray' };

interface SampleHandoff {
  state: HandoffState;
  from: Id;
  /** The agent that wrote it; a person's has none. */
  agent?: string;
  /**
   * The open action item of the page goes to this person if the handoff is the last one.
   */
  to: Id;
  did: string[];
  /**
   * Used twice, as a paragraph of the page and in the text of the action item, so it is best kept
   * to plain words without markup.
   */
  next: string;
}

/** The handoffs of one task, oldest first. The last one is open. */
function handoffPage(id: Id, key: string, task: string, age: number, handoffs: SampleHandoff[]): SamplePage {
  // Gives "Ann Lee @ Claude Code" with an agent. Without one the filter drops the empty part, so
  // Bo's own handoff reads "Bo Ray" with no sign after it.
  const senderOf = ({ from, agent }: SampleHandoff) => [NAMES[from], agent].filter(Boolean).join(' @ ');
  const sections = handoffs.map(
    handoff => `<h3>${HANDOFF_STATES[handoff.state]}</h3>
<p><strong>From:</strong> ${senderOf(handoff)}<br><strong>To:</strong> ${NAMES[handoff.to]}</p>
<h4>What was done</h4>
<ul>${handoff.did.map(line => `<li>${line}</li>`).join('')}</ul>
<h4>Next step</h4>
<p>${handoff.next}</p>
<hr>`,
  );
  // The first sender counts as the author, and ANN if the list is empty. Each item but the last is
  // done: with three handoffs, items 0 and 1 are closed and item 2 stays open for its receiver.
  return {
    id,
    title: handoffTitle(key, task),
    author: handoffs[0]?.from ?? ANN,
    age,
    state: 'draft',
    tasks: [task],
    text: `<p>Handoffs for ${key} ${task}, one section per handoff with the newest at the end. The open action item names who has the
work now.</p>
${sections.join('\n')}`,
    actions: handoffs.map((handoff, at) => ({
      text: handoffItemText(handoff.state, key, senderOf(handoff), handoff.next),
      who: handoff.to,
      ...(at < handoffs.length - 1 && { done: true }),
    })),
  };
}

/**
 * The numbers 21 and 22 follow on from page 20 of the book that takes these pages in. The task
 * titles have to match those in the sample tasks letter by letter.
 */
export const HANDOFF_PAGES: SamplePage[] = [
  handoffPage(21, 'ALP-12', 'Download an invoice as PDF', 0.03, [
    {
      state: 'needs_review',
      from: ANN,
      agent: 'Claude Code',
      to: BO,
      did: ['Every invoice has a Download button.', 'The PDF has the same lines and totals as the screen.'],
      next: 'Download invoice 2041 and compare it with the screen.',
    },
    {
      state: 'changes_requested',
      from: BO,
      to: ANN,
      did: ['Compared ten invoices. The figures are right.'],
      next: 'Umlauts in the company name come out as boxes: check the font.',
    },
    {
      state: 'ready_for_qa',
      from: ANN,
      agent: 'Claude Code',
      to: BO,
      did: ['The font is now embedded in the file.', 'Long invoices repeat their heading on every page.'],
      next: 'Try a customer with umlauts in the name, and an invoice of more than 40 lines.',
    },
  ]),
  handoffPage(22, 'ALP-20', 'Show who is working on a request', 0.05, [
    {
      state: 'ready_to_merge',
      from: ANN,
      agent: 'Codex',
      to: BO,
      did: ['Read the change and ran its tests.', 'Two people who take the same request at once both see who got it.'],
      next: 'Rebase on main and merge. Nothing is left open.',
    },
  ]),
];
