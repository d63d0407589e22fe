/*
 * Holds the tasks of the sample projects as short records, two projects for each kind of sample,
 * and hands them out in one table by kind and project number. Tasks have no number of their own
 * here: they point to an epic, a parent or another task by title, within the same list. An epic
 * has to stand before the tasks that name it, so the order of a list matters. People, states,
 * types, sprints and labels are plain numbers, which the constants give readable names.
 */
import type { Id } from '../records.js';
import type { Kind } from './kind.js';

/** A short form of a task. What is left out is as in a new task. */
export interface SampleTask {
  /**
   * Serves as the key of the task. Other tasks and the wiki pages refer to it by this exact text,
   * typographic apostrophes included, so it must be unique in its list and be renamed everywhere
   * at once.
   */
  title: string;
  /**
   * One of the type numbers below. The list of project 12 for the desktop also uses a plain 2,
   * which has no constant.
   */
  type?: Id;
  /**
   * DOING, DONE or REVIEW. A task that nobody has started simply leaves it out.
   */
  status?: Id;
  /**
   * ANN or BO in these lists. Some tasks leave it out, such as "Pay an invoice by card". CY only
   * writes comments.
   */
  who?: Id;
  /**
   * Only the two lists for project 11 use sprints; those for project 12 do without.
   */
  sprint?: Id;
  /**
   * 0 is a real value and not the same as leaving it out, so test for undefined and not for a
   * falsy value. The lists give only 0 and 2 and leave out the 1. The same care goes for a due of
   * 0, which means today.
   */
  priority?: 0 | 1 | 2;
  /**
   * Used in the lists with sprints. The epics there carry none.
   */
  points?: number;
  hours?: number;
  /** Days from today. */
  due?: number;
  /** The title of the epic above it, which comes earlier in the list. */
  epic?: string;
  /** The titles of the task that this one is a part of, of one that it waits for, and of one that it is linked to. */
  part?: string;
  /**
   * Takes one title, so a task can wait for one other at most. Here the other task always stands
   * earlier in the list, as it does for "part" and "like".
   */
  after?: string;
  like?: string;
  labels?: Id[];
  /** The lines of its checklist. Those that begin with "x " are done. */
  steps?: string[];
  /**
   * HTML, unlike the title and the steps, which are plain text.
   */
  text?: string;
  /**
   * Pairs of writer and words, in the order of the talk: under the invoice list CY asks first and
   * BO answers.
   */
  comments?: [who: Id, body: string][];
  /**
   * Either true or left out, so there is no false to write.
   */
  starred?: true;
}

/**
 * The same numbers as the constants of these names in the sample pages. They are declared twice,
 * so a change in one place has to be made in the other.
 */
const [ANN, BO, CY] = [7, 8, 9];
const [DOING, DONE, REVIEW] = [2, 3, 4];
/**
 * These skip some numbers, so take the value from here and do not count on.
 */
const [BUG, CHANGE, RESEARCH, QA, EPIC, STORY] = [1, 3, 4, 5, 13, 14];
/**
 * The lists treat these as past, present and future: every task in S0 is done, which the weekly
 * notes in the wiki also say, S1 is mixed, and no task in S2 has a state yet.
 */
const [S0, S1, S2] = [20, 21, 22];
const [SECURITY, DESIGN] = [1, 2];

/**
 * The fullest list, with at least one use of every field. Both epics come first, so that later
 * tasks can name them. Some tasks tell the same story as the wiki: invoice 2041 with 118.99
 * against 119.00 is also on the page about rounding, and the PDF task in review has a handoff
 * page. Comments fit the dates too: the backup test is due at -5 and is called overdue since last
 * week. Keep such pairs in step.
 */
const alpha: SampleTask[] = [
  {
    title: 'Invoices',
    type: EPIC,
    status: DOING,
    who: ANN,
    text: '<p>Customers find, check and pay their invoices without writing to us.</p>',
  },
  { title: 'Support inbox', type: EPIC, who: BO },
  {
    title: 'See all my invoices in one list',
    type: STORY,
    status: DOING,
    who: BO,
    sprint: S1,
    points: 5,
    epic: 'Invoices',
    text: '<p>As a customer I want every invoice of the last two years in one list, so that I can hand them to my accountant.</p><ul><li>Newest first</li><li>Unpaid ones stand out</li><li>Works with 500 invoices</li></ul>',
    comments: [
      [CY, 'Our accountant would also need the order number in the list.'],
      [BO, 'Good point, it is in the data already. I will add the column.'],
    ],
  },
  {
    title: 'Download an invoice as PDF',
    status: REVIEW,
    who: ANN,
    sprint: S1,
    points: 3,
    hours: 6,
    due: 1,
    epic: 'Invoices',
    part: 'See all my invoices in one list',
    starred: true,
    text: '<p>The same lines as on the screen, on one page where they fit.</p>',
    steps: ['x Lines and totals', 'x Address and order number', 'Umlauts and accents', 'More than one page'],
    comments: [[BO, 'Looks good. Umlauts in the company name come out as boxes, could you check the font?']],
  },
  {
    title: 'Totals are off by a cent with three tax rates',
    type: BUG,
    status: DOING,
    who: ANN,
    sprint: S1,
    priority: 0,
    points: 2,
    hours: 3,
    due: 0,
    epic: 'Invoices',
    part: 'See all my invoices in one list',
    steps: ['x Keep full precision in every line', 'Round the total', 'Compare with all invoices of last year'],
    text: '<p>Invoice 2041 shows <strong>118.99</strong>, the sum of its lines is <strong>119.00</strong>.</p><p>We round every line and then the total again. Round once, at the end.</p>',
  },
  {
    title: 'Send a reminder a week after the due date',
    who: BO,
    sprint: S2,
    points: 3,
    epic: 'Invoices',
    after: 'See all my invoices in one list',
  },
  { title: 'Pay an invoice by card', type: STORY, sprint: S2, points: 8, epic: 'Invoices' },
  { title: 'Compare three payment providers', type: RESEARCH, status: DONE, who: ANN, sprint: S0, points: 2, epic: 'Invoices' },
  { title: 'Let a customer correct the billing address', type: CHANGE, who: ANN, priority: 2, points: 2, epic: 'Invoices' },
  { title: 'Old invoices open the wrong year', type: BUG, status: DONE, who: BO, sprint: S0, points: 1, epic: 'Invoices' },
  { title: 'Answer a request by e-mail', type: STORY, who: BO, sprint: S2, points: 5, epic: 'Support inbox' },
  {
    title: 'Show who is working on a request',
    status: REVIEW,
    who: BO,
    sprint: S1,
    points: 2,
    hours: 4,
    epic: 'Support inbox',
    part: 'Answer a request by e-mail',
    labels: [DESIGN],
  },
  { title: 'Attach a photo to a request', who: ANN, sprint: S2, points: 3, hours: 8, epic: 'Support inbox' },
  {
    title: 'Requests with an empty subject disappear',
    type: BUG,
    who: ANN,
    sprint: S1,
    priority: 0,
    due: 2,
    points: 1,
    epic: 'Support inbox',
    text: '<p>They are saved, but the list leaves them out because it sorts by subject.</p>',
    comments: [[CY, 'We sent two last week and never heard back.']],
  },
  { title: 'Close requests after 30 quiet days', priority: 2, epic: 'Support inbox' },
  {
    title: 'Lock an account after ten wrong passwords',
    status: DONE,
    who: BO,
    sprint: S1,
    points: 3,
    hours: 5,
    labels: [SECURITY],
    steps: ['x Count per account, not per address', 'x Unlock after an hour', 'x Tell the owner by e-mail'],
  },
  {
    title: 'Ask for a second factor on a new device',
    who: BO,
    sprint: S2,
    points: 8,
    labels: [SECURITY],
    after: 'Lock an account after ten wrong passwords',
  },
  {
    title: 'Reset link opens a blank page on iPad',
    type: BUG,
    status: DOING,
    who: BO,
    sprint: S1,
    priority: 0,
    points: 2,
    due: -1,
    text: '<p>Only from the mail app. Copied into the browser, the same link works.</p>',
  },
  { title: 'Keep me signed in for 30 days', status: DONE, who: ANN, sprint: S0, points: 2 },
  { title: 'Write the help page about passwords', who: ANN, priority: 2, due: 8, hours: 2 },
  { title: 'Move the session store to its own server', type: RESEARCH, who: BO, points: 5 },
  { title: 'Test sign-in with a screen reader', type: QA, who: ANN, sprint: S1, points: 2, due: 4 },
  { title: 'Dark colours for the whole portal', type: CHANGE, priority: 2, points: 5, labels: [DESIGN] },
  { title: 'Search finds nothing with an accent', type: BUG, status: REVIEW, who: ANN, sprint: S1, points: 1 },
  {
    title: 'Load the dashboard in under a second',
    status: DOING,
    who: BO,
    sprint: S1,
    points: 5,
    hours: 16,
    starred: true,
    text: '<p>Measured from the office: 3.4 s. Most of it is the order history, which nobody looks at first.</p>',
  },
  {
    title: 'Order history in pages of fifty',
    status: DONE,
    who: BO,
    sprint: S1,
    points: 3,
    hours: 6,
    part: 'Load the dashboard in under a second',
  },
  {
    title: 'Remove the unused chart library',
    who: BO,
    sprint: S1,
    priority: 2,
    points: 1,
    part: 'Load the dashboard in under a second',
  },
  {
    title: 'Translate the portal into French',
    type: STORY,
    points: 13,
    comments: [[CY, 'The team in Lyon offers to check the texts.']],
  },
  { title: 'Collect all texts in one file', status: DONE, who: ANN, sprint: S0, points: 3 },
  {
    title: 'Dates follow the customer’s country',
    type: BUG,
    who: ANN,
    sprint: S2,
    points: 2,
    like: 'Translate the portal into French',
  },
  { title: 'Update to the new release of the form library', who: BO, due: 12, hours: 3 },
  { title: 'Back up uploads every night', status: DONE, who: BO, sprint: S0, priority: 0, points: 2 },
  {
    title: 'Practise restoring a backup',
    type: QA,
    who: BO,
    priority: 0,
    due: -5,
    hours: 4,
    comments: [[ANN, 'Overdue since last week. Shall we do it together on Friday?']],
  },
  { title: 'Ask five customers to try the new menu', type: RESEARCH, status: DOING, who: ANN, sprint: S1, points: 2, due: 3 },
  { title: 'Menu hides behind the banner on small screens', type: BUG, who: BO, sprint: S2, points: 1 },
  {
    title: 'Export orders as a spreadsheet',
    type: CHANGE,
    who: ANN,
    points: 3,
    comments: [[CY, 'With one row per item, please.']],
  },
  { title: 'Warn before a contract runs out', points: 3 },
  { title: 'Delete accounts of people who left', who: ANN, priority: 2, due: 20 },
  { title: 'Agree on names for the new roles', type: RESEARCH, status: DONE, who: ANN, sprint: S1, points: 1 },
  { title: 'Send the release notes to all customers', who: ANN, due: 6, hours: 1 },
];

/**
 * A flat list without epics, sprints or points; the effort is given in hours where there is any.
 * The one link is at the end: the old server goes off on day 30 and waits for the check of all
 * links, due on day 15.
 */
const beta: SampleTask[] = [
  { title: 'List all pages that somebody still reads', type: RESEARCH, status: DONE, who: BO, hours: 4 },
  { title: 'Move the travel rules', type: 2, status: DONE, who: ANN, hours: 2 },
  {
    title: 'Move the staff handbook',
    type: 2,
    status: DOING,
    who: ANN,
    due: 4,
    hours: 6,
    text: '<p>Chapter by chapter. Chapters 1 to 4 are over.</p>',
  },
  { title: 'Redirect the old addresses', type: 2, who: BO, due: 9, hours: 3 },
  { title: 'Pictures from before 2015 are missing', type: BUG, status: DOING, who: BO, priority: 0, due: 1 },
  { title: 'Ask every team for an owner of its pages', type: 2, status: REVIEW, who: ANN },
  { title: 'Copy the phone list every night', type: 2, who: BO, priority: 2 },
  { title: 'Search shows pages that are gone', type: BUG, who: BO },
  { title: 'Decide what happens to the old forum', type: RESEARCH, who: ANN, due: -3 },
  { title: 'Train two people from each office', type: 2, priority: 2 },
  { title: 'Check all links once more', type: QA, who: BO, due: 15 },
  { title: 'Switch the old server off', type: 2, who: BO, due: 30, after: 'Check all links once more' },
];

/**
 * Has the same shape as the first desktop list and uses the same sprint numbers. A part can be
 * finished before its whole: "Messages arrive twice" is done while the task above it is still
 * going on. Three of the titles are named by wiki pages of the v4 sample.
 */
const vega: SampleTask[] = [
  { title: 'Driver app', type: EPIC, status: DOING, who: BO },
  {
    title: 'Scan parcels without a network',
    type: STORY,
    status: DOING,
    who: BO,
    sprint: S1,
    points: 8,
    epic: 'Driver app',
    text: '<p>As a driver I want to scan in cellars and lifts too, so that I need not go back to the van.</p>',
    steps: ['x Keep the scans on the phone', 'Send them once there is a network', 'Show how many are waiting'],
    comments: [[ANN, 'The night shift had 140 scans waiting on Monday. Is there a limit?']],
  },
  {
    title: 'Sign on glass leaves gaps',
    type: BUG,
    who: ANN,
    sprint: S1,
    priority: 0,
    points: 2,
    due: 1,
    epic: 'Driver app',
    text: '<p>Fast signatures come out as dots. We read the finger 20 times a second; the phone could do 120.</p>',
  },
  {
    title: 'Bigger buttons for gloves',
    type: CHANGE,
    status: REVIEW,
    who: ANN,
    sprint: S1,
    points: 1,
    epic: 'Driver app',
    labels: [DESIGN],
    comments: [[BO, 'Tried it at the depot: much better.']],
  },
  { title: 'Plan the route around closed roads', type: STORY, sprint: S2, points: 13, epic: 'Driver app' },
  {
    title: 'Tell the customer when the van is near',
    status: DOING,
    who: ANN,
    sprint: S1,
    points: 5,
    hours: 10,
    due: 2,
    text: '<p>Two stops before theirs, by text message.</p>',
    steps: ['x Count the stops', 'Write the message', 'Not before seven in the morning'],
  },
  {
    title: 'Messages arrive twice',
    type: BUG,
    status: DONE,
    who: BO,
    sprint: S1,
    points: 2,
    part: 'Tell the customer when the van is near',
  },
  { title: 'Leave a parcel with a neighbour', type: STORY, who: ANN, sprint: S2, points: 5 },
  { title: 'Pick another day for a delivery', status: DONE, who: BO, sprint: S0, points: 5 },
  { title: 'Opening hours of pick-up shops', who: BO, priority: 2, due: 7 },
  { title: 'Measure how long a scan takes', type: RESEARCH, who: BO, points: 2 },
  { title: 'Parcel numbers with letters are refused', type: BUG, who: ANN, sprint: S1, priority: 0, points: 1, due: -1 },
  { title: 'Show the size of the van in the plan', priority: 2 },
  { title: 'Test with the 200 busiest addresses', type: QA, who: ANN, sprint: S2, points: 3 },
  { title: 'Delete places after 90 days', who: BO, priority: 0, due: 14 },
  { title: 'Print labels from the browser', status: DONE, who: ANN, sprint: S0, points: 3 },
];

/**
 * The plainest list: no texts, comments, checklists or links between tasks. A due of 0 puts the
 * missing holidays on today.
 */
const wren: SampleTask[] = [
  { title: 'Stock of each shop on the product page', type: STORY, status: DOING, who: ANN, due: 5 },
  { title: 'Reserve an article for a day', type: STORY, who: BO },
  { title: 'Holidays are missing in two shops', type: BUG, who: ANN, priority: 0, due: 0 },
  { title: 'Photos of the new shop in York', status: DONE, who: BO },
  { title: 'Orders stop at 99 pieces', type: BUG, status: REVIEW, who: BO },
  { title: 'Count the stock in the cellar', who: BO, due: 10, priority: 2 },
];

/**
 * The first key is the kind of sample, the second the number of the project, the same numbers that
 * the books carry as project_id. Both kinds use 11 and 12 for different projects, so a number
 * means nothing without its kind. The type asks for both lists under every kind, so a new kind
 * does not compile until it has them.
 */
export const SAMPLE_TASKS: Record<Kind, { 11: SampleTask[]; 12: SampleTask[] }> = {
  desktop: { 11: alpha, 12: beta },
  v4: { 11: vega, 12: wren },
};
