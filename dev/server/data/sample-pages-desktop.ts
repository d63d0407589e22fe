/*
 * Builds the wiki of the desktop sample as plain data: one book for project 11, a handbook without
 * a project and one book for project 12. The texts are HTML in template strings, put together once
 * when the module loads, with small helpers for links, tables, checklists and code. Pages point to
 * each other by number and to tasks by title, so a new number or title has to be changed in every
 * place that uses it. The handoff pages are made elsewhere and join the end of the first book.
 */
import { barChart } from '../core/picture.js';
import { HANDOFF_PAGES } from './sample-handoffs.js';
import { ANN, BO, code, CY, diagram, formula, link, person, task, taskList, table, type SampleBook } from './sample-pages.js';

/**
 * Folders exist only as titles on their pages, so two pages share a folder when their strings are
 * equal. A constant keeps the spelling the same for pages 10 and 11. A folder with a single page,
 * such as "Research", is written directly at that page instead.
 */
const SPECS = 'Specifications';
/**
 * Holds pages 13 and 14. Page 13 is the one that others lean on: page 10 links to it and includes
 * its rule, and page 19 links to it as well, so it should keep its number if it moves to another
 * folder.
 */
const DECISIONS = 'Decisions';
/**
 * Holds pages 15 and 16. Page 17 does not name this folder: its "in" is the number 16, which puts
 * it below the page about outages. It therefore goes along if page 16 is given another folder.
 */
const RUNNING = 'Running the portal';

/**
 * The first row is the heading. Page 18 shows these rows as a table and also offers them as a CSV
 * file, so both stay the same. The bar chart on that page has the shares typed in again as 62, 18,
 * 12 and 9 and must be changed by hand. The times add up to the 3.4 s that the text names: 2.1 +
 * 0.6 + 0.4 + 0.3. The shares add up to 101, because each is rounded by itself: 2.1 of 3.4 is
 * 61.8, shown as 62. No cell may contain a comma, since the CSV does not quote.
 */
const LOADING = [
  ['Part of the page', 'Time', 'Share'],
  ['Order history', '2.1 s', '62 %'],
  ['Open invoices', '0.6 s', '18 %'],
  ['Messages', '0.4 s', '12 %'],
  ['All the rest', '0.3 s', '9 %'],
];

/**
 * Several parts of these pages depend on each other's exact words. Page 10 includes the excerpt
 * "rule" of page 13, so the name has to match the data-excerpt there. The "about" of a comment
 * repeats words of the page text, here a cell of the table. The properties of page 15 carry the
 * names that stand in double braces in its text. Page 20 repeats one next step in its text, its
 * action item and its comment. Ages fall towards the present: page 10 had drafts 6 and 2 days ago
 * and its last change 0.2 days ago.
 */
const alpha: SampleBook = {
  id: 1,
  name: 'Alpha',
  description: 'Shared docs for Alpha: specs, screens, decisions and how-tos.',
  project_id: 11,
  pages: [
    {
      id: 10,
      title: 'Invoices: what customers see',
      in: SPECS,
      author: BO,
      age: 0.2,
      tasks: ['See all my invoices in one list', 'Download an invoice as PDF'],
      text: `<p>A customer finds, checks and pays an invoice without writing to us. Today every fifth request to support is
"please send me the invoice again".</p>
<h2>The list</h2>
<ul><li>Two years back, newest first. Older ones through the year menu.</li><li>Unpaid invoices stand out, overdue ones more so.</li>
<li>500 invoices load in under a second.</li></ul>
${table([
  ['Column', 'Shows', 'Sorts'],
  ['Number', 'Our invoice number, such as 2041', 'yes'],
  ['Order', 'The customer’s own order number', 'yes'],
  ['Date', 'In the order that the customer’s country uses', 'yes'],
  ['Total', 'With tax, in the currency of the invoice', 'yes'],
  ['State', '<em>Paid</em>, <em>Open</em>, <em>Overdue</em>', 'no'],
])}
<h2>One invoice</h2>
<p>The page shows the same lines as the PDF. Totals follow ${link(13, 'Round once, at the end')}:</p>
<div class="wkd-include" data-doc="13" data-name="rule"></div>
<h2>Still open</h2>
${taskList('x Do accountants need the order number? Yes, says Cy', 'Which card types do we take?', 'Who may see invoices in a team account?')}`,
      earlier: [
        { age: 6, note: 'First draft', text: '<p>A customer finds, checks and pays an invoice without writing to us.</p>' },
        {
          age: 2,
          note: 'Columns agreed with Cy',
          text: `<p>A customer finds, checks and pays an invoice without writing to us.</p><h2>The list</h2>
<p>Number, order, date, total and state. Two years back, newest first.</p>`,
        },
      ],
      comments: [
        {
          who: CY,
          age: 1.8,
          about: 'The customer’s own order number',
          text: 'Thank you! Could the PDF carry it too?',
          likes: [ANN, BO],
        },
        { who: BO, age: 1.7, text: 'It will, right under the address.', resolved: true },
        { who: BO, age: 0.2, text: `${person(ANN, 'Ann Lee')} is two years enough? Contracts run for three.` },
      ],
      actions: [
        { text: 'Ask the payment provider which cards cost extra', who: ANN, due: 2 },
        { text: 'Count how many customers have more than 500 invoices', who: BO, done: true },
      ],
      review: [{ age: 0.2, who: BO, action: 'submit', reviewer: ANN, note: 'Please check the list and the open questions.' }],
    },
    {
      id: 11,
      title: 'Passwords and second factors',
      in: SPECS,
      author: ANN,
      age: 0.6,
      state: 'draft',
      tasks: ['Ask for a second factor on a new device'],
      text: `<p>What a password has to be, and when we ask for more than that. Goes with ${link(1, 'How signing in works')}.</p>
<h2>Passwords</h2>
<ul><li>12 characters or more. No rules about digits and signs: they make people write passwords down.</li>
<li>Not on the list of known stolen passwords.</li><li>Ten wrong tries lock the account for an hour.</li></ul>
<h2>A second factor</h2>
<p>On a new device, and before anybody changes bank details.</p>
<p><em>To do: what happens when the phone is lost?</em></p>`,
    },
    {
      id: 13,
      title: 'Round once, at the end',
      in: DECISIONS,
      author: ANN,
      age: 4,
      tasks: ['Totals are off by a cent with three tax rates'],
      text: `<p><strong>Decided.</strong> We keep full precision in every line and round the total alone.</p>
<h2>Why</h2>
<p>Invoice 2041 showed 118.99 while its lines added up to 119.00. We rounded each line and then the sum, so every line could lose
or win half a cent.</p>
<section data-excerpt="rule"><p>Tax is added per line without rounding. Only the total is rounded, half a cent up.</p></section>
${formula(String.raw`\text{total} = \operatorname{round}\Bigl(\sum_{i=1}^{n} p_i \, q_i \, (1 + t_i)\Bigr)`)}
<h2>In code</h2>
${code(
  'diff',
  `-const total = lines.map(line => round(line.price * line.count * (1 + line.tax))).reduce(add, 0);
+const total = round(lines.map(line => line.price * line.count * (1 + line.tax)).reduce(add, 0));`,
)}
<h2>What we did not do</h2>
<p>Count in cents. Unit prices have up to four decimals, so whole cents would only move the problem.</p>`,
      review: [
        { age: 4.5, who: ANN, action: 'submit', reviewer: BO, note: '' },
        { age: 4, who: BO, action: 'approve', reviewer: BO, note: 'Tried it on all invoices of last year: every total matches.' },
      ],
    },
    {
      id: 14,
      title: 'Sessions get a server of their own',
      in: DECISIONS,
      author: ANN,
      age: 3,
      tasks: ['Move the session store to its own server'],
      text: `<p>Each web server keeps its own sessions today. After a restart everybody has to sign in again, and a customer whose
requests move to another server is signed out.</p>
${diagram(`flowchart LR
  Browser --> Balancer
  Balancer --> A[Web server A]
  Balancer --> B[Web server B]
  A --> Store[(Sessions)]
  B --> Store`)}
<h2>Choices</h2>
${table([
  ['', 'Survives a restart', 'Extra machine', 'Work'],
  ['As it is', 'no', 'no', '-'],
  ['In the database', 'yes', 'no', '2 days'],
  ['<strong>A store of its own</strong>', 'yes', 'yes', '4 days'],
])}
<p>The database is the part that is busiest already, so we take the third.</p>`,
      review: [
        { age: 3, who: ANN, action: 'submit', reviewer: BO, note: 'Does the choice hold for the test servers too?' },
        {
          age: 1,
          who: BO,
          action: 'request_changes',
          reviewer: BO,
          note: 'Mostly yes. Please add what happens when the store is down.',
        },
      ],
    },
    {
      id: 15,
      title: 'Release checklist',
      icon: '🚀',
      in: RUNNING,
      author: BO,
      age: 8,
      properties: { version: '4.12', captain: 'Bo Ray' },
      text: `<p>Release <strong>{{ version }}</strong>, led by {{ captain }}. Window: {{ window }}.</p>
<h2>Before</h2>
${taskList('x All tasks of the sprint are closed or moved', 'x Release notes are written', 'The backup of last night can be restored', 'Support knows what changes')}
<h2>Deploy</h2>
${code(
  'bash',
  `git tag -a v4.12 -m "Release 4.12"
git push origin v4.12
./deploy.sh production --wait`,
)}
<h2>After</h2>
${taskList('Sign in, open an invoice, write to support', 'Watch the error rate for 30 minutes', 'Tell everybody')}
<p>Something is wrong? Go back first and look for the reason later: ${link(16, 'When the portal is down')}.</p>
<div class="wkd-actionblock"></div>`,
      actions: [
        { text: 'Try to restore the backup on the test server', who: ANN, due: 1 },
        { text: 'Write the release notes', who: ANN, done: true },
        { text: 'Book the window with support', who: BO, due: 3 },
      ],
    },
    {
      id: 16,
      title: 'When the portal is down',
      icon: '🔥',
      in: RUNNING,
      author: BO,
      age: 15,
      text: `<p>Stay calm, work from the top, write down what you do.</p>
<ol><li>Open the status page from your phone. Is it only the office?</li><li>Tell support. They answer customers, you do not.</li>
<li>Was there a release within the last two hours? Go back to the version before.</li></ol>
<div class="wkd-tabs"><div class="wkd-tab active" data-title="Go back">${code(
        'bash',
        `./deploy.sh production --version previous --wait
curl --fail --silent https://portal.example.com/health`,
      )}</div><div class="wkd-tab" data-title="Restart">${code('bash', 'ssh web-a sudo systemctl restart portal')}
<p>One server at a time, two minutes apart.</p></div><div class="wkd-tab" data-title="Look">${code(
        'sql',
        `SELECT state, count(*) FROM pg_stat_activity GROUP BY state;`,
      )}<p>More than 180 active connections: something holds a lock.</p></div></div>
<details data-open="0"><summary>Who to call at night</summary>${table([
        ['Who', 'For'],
        ['Bo Ray', 'Servers and database'],
        ['Ann Lee', 'Everything that customers see'],
      ])}</details>`,
    },
    {
      id: 17,
      title: 'Restore a backup',
      in: 16,
      author: BO,
      age: 22,
      tasks: ['Practise restoring a backup'],
      text: `<p>Takes 40 minutes. Never restore over the running database.</p>
${code(
  'bash',
  `latest=$(ls -t /backup/portal-*.dump | head -n 1)
createdb portal_restored
pg_restore --jobs 4 --dbname portal_restored "$latest"`,
)}
<p>Compare the number of orders with the report of last night before you switch over.</p>`,
    },
    {
      id: 18,
      title: 'Why the dashboard is slow',
      in: 'Research',
      author: BO,
      age: 2.5,
      tasks: ['Load the dashboard in under a second', 'Order history in pages of fifty'],
      text: `<p>Measured from the office on ten mornings, 3.4 s in the middle. The goal is 1 s.</p>
<p><img src="/wiki/docs/attachments/file/FILE" alt="Loading time by part of the page"></p>
${table(LOADING)}
<h2>What helps</h2>
<ol><li>Load the order history when somebody scrolls to it. <strong>Saves 2 s for nine visitors out of ten.</strong></li>
<li>Ask for invoices and messages at the same time.</li><li>Drop the chart library that nothing uses any more.</li></ol>`,
      files: [
        { name: 'loading-time.png', type: 'image/png', bytes: () => barChart([62, 18, 12, 9]) },
        {
          name: 'loading-time.csv',
          type: 'text/csv',
          // The content is built when the function is called, not when the book is loaded. The
          // heading row comes along, so the file starts with "Part of the page,Time,Share" and
          // goes on with "Order history,2.1 s,62 %". Cells are joined as they are, without quotes,
          // so a comma inside one would add a column. The template ends with a line break, so the
          // last row is closed like the others.
          bytes: () => Buffer.from(`${LOADING.map(row => row.join(',')).join('\n')}\n`),
        },
      ],
      comments: [{ who: ANN, age: 2, text: 'The first one alone gets us to 1.3 s. Let us start there.', likes: [BO] }],
    },
    {
      id: 19,
      title: 'Weekly notes',
      author: ANN,
      age: 1,
      text: `<h2>This week</h2>
<ul><li>Invoices: the list works with real data. ${person(BO, 'Bo Ray')} adds the order number.</li>
<li>${task(4, 'Fix login')} is nearly done, the certificate of the mail server is not: ${task(6, 'it runs out soon')}.</li>
<li>Five customers try the new menu. Two are through, both looked for invoices under “Account”.</li></ul>
<h2>Last week</h2>
<ul><li>S0 is closed with all its tasks.</li><li>We round invoices at the end from now on: ${link(13, 'the decision')}.</li></ul>`,
      comments: [{ who: BO, age: 0.9, text: 'I was at the third customer this morning. Same thing: “Account”.' }],
    },
    {
      id: 20,
      title: 'Handoff: ALP-4 Fix login',
      author: BO,
      age: 0.1,
      state: 'draft',
      tasks: ['Fix login'],
      text: `<p>Handoffs for ALP-4 Fix login, one section per handoff with the newest at the end. The open action item names who has the
work now.</p>
<h3>Needs review</h3>
<p><strong>From:</strong> Bo Ray @ Dev Agent<br><strong>To:</strong> Ann Lee</p>
<p><strong>Branch:</strong> <code>fix-login</code></p>
<h4>What was done</h4>
<ul><li>A password change ends all older sessions.</li><li>The form says why somebody was signed out.</li></ul>
<h4>Next step</h4>
<p>Change your password in a private window, then sign in again.</p>
<hr>`,
      actions: [
        {
          text: 'Handoff [Needs review] ALP-4 from Bo Ray @ Dev Agent: Change your password in a private window, then sign in again.',
          who: ANN,
        },
      ],
      comments: [
        {
          who: BO,
          age: 0.1,
          text: `${person(ANN, 'Ann Lee')} Needs review from Bo Ray @ Dev Agent: Change your password in a private window, then sign in again.`,
        },
      ],
    },
    ...HANDOFF_PAGES,
  ],
};

/**
 * Belongs to no project, hence the null, and none of its pages names a task. Page 30 leads to the
 * others by number: it links to 34 and 33 and embeds 31. The words of a link are free, so "Set up
 * your laptop" opens the page titled "A new laptop". The first line of its checklist starts with a
 * tag and not with "x ", so it is shown as not done, like the other three. Page 35 is a published
 * web page, which is why its text is a main element of its own and not a run of paragraphs.
 */
const handbook: SampleBook = {
  id: 2,
  name: 'Company handbook',
  description: 'How we work, for everybody who works here.',
  project_id: null,
  pages: [
    {
      id: 30,
      title: 'Start here',
      icon: '👋',
      author: ANN,
      age: 40,
      text: `<p>Your first week, in the order in which it usually happens.</p>
${taskList(
  link(34, 'Set up your laptop'),
  'Have lunch with somebody from another team',
  `Read ${link(33, 'How we write')}: it is short`,
  'Take one small task and finish it',
)}
<h2>Good to know</h2>
<div class="wkd-pageembed" data-doc="31"></div>`,
    },
    {
      id: 31,
      title: 'Travel and expenses',
      in: 'Working here',
      author: ANN,
      age: 65,
      text: `<p>Spend the company’s money as if it were your own. Ask before, not after, when something costs more than 200.</p>
${table([
  ['What', 'Up to', 'Receipt'],
  ['Train, second class', 'any price', 'yes'],
  ['Hotel, one night', '140', 'yes'],
  ['Meals, one day', '35', 'no'],
  ['Taxi', '40', 'yes'],
])}
<p>Send receipts by the 5th, the money comes with your pay.</p>`,
    },
    {
      id: 32,
      title: 'Holidays',
      in: 'Working here',
      author: ANN,
      age: 30,
      text: `<p>30 days a year. Tell your team two weeks ahead, enter them here, done. Nobody has to approve them.</p>
<div class="wkd-calendar"></div>`,
    },
    {
      id: 33,
      title: 'How we write',
      in: 'Working here',
      author: BO,
      age: 51,
      text: `<p>For screens, mails and pages like this one.</p>
${table([
  ['Rather not', 'Rather'],
  ['An error has occurred.', 'The file is larger than 10 MB.'],
  ['Please be informed that your request was processed.', 'Your invoice is on its way.'],
  ['Click here', 'Open the invoice'],
])}
<blockquote><p>Say what happened, then what to do about it. Leave out the rest.</p></blockquote>`,
      comments: [{ who: ANN, age: 50, text: 'Can we print the last line on a mug?', likes: [ANN, BO] }],
    },
    {
      id: 34,
      title: 'A new laptop',
      in: 'Tools',
      author: BO,
      age: 12,
      text: `<p>An hour, most of it waiting.</p>
<ol><li>Turn on disk encryption and restart.</li><li>Sign in to the password store with the letter you got.</li>
<li>Install the tools:</li></ol>
${code(
  'bash',
  `git clone https://git.example.com/tools/laptop.git
cd laptop && ./install.sh`,
)}
<details data-open="0"><summary>The script stops at “permission denied”</summary><p>You are not an admin of your laptop yet. Ask in the
help channel, it takes a minute.</p></details>`,
    },
    {
      id: 35,
      title: 'Status page',
      in: 'Tools',
      author: BO,
      age: 90,
      web: true,
      text: '<main><h1>All systems work</h1></main>',
    },
  ],
};

/**
 * Goes with project 12, whose task list has both titles that page 40 names, "Move the staff
 * handbook" and "Switch the old server off". The state of the handbook, chapters 1 to 4 of 9, also
 * agrees with the text of that task, so change the two together. Page 41 shows the obsolete state:
 * its text points to the plan that replaced it, and its age of 70 days makes it much older than
 * the plan, which changed 5 days ago.
 */
const beta: SampleBook = {
  id: 3,
  name: 'Beta',
  description: 'The move of the old intranet, page by page.',
  project_id: 12,
  pages: [
    {
      id: 40,
      title: 'Moving the intranet',
      author: BO,
      age: 5,
      tasks: ['Move the staff handbook', 'Switch the old server off'],
      text: `<p>1,240 pages, of which about 300 are still read. We move those and let the rest go.</p>
${table([
  ['Part', 'Pages', 'Who', 'State'],
  ['Travel rules', '12', 'Ann Lee', 'moved'],
  ['Staff handbook', '86', 'Ann Lee', 'chapters 1 to 4 of 9'],
  ['Team pages', '140', 'each team', 'waits for owners'],
  ['Phone list', '1', 'Bo Ray', 'copied every night'],
])}
<p>The old server goes off when nobody has opened it for a week.</p>`,
    },
    {
      id: 41,
      title: 'Pages that nobody reads',
      author: BO,
      age: 70,
      state: 'obsolete',
      text: '<p>Replaced by the list in the plan. The forum alone had 600 pages without a single visit.</p>',
    },
  ],
};

/**
 * Links carry the number of a page and not that of its book, so page numbers must be unique across
 * all three. Each book keeps to a range of its own: 10 to 22 with the handoff pages, 30 to 35, and
 * 40 to 41. A new page takes a free number in its range. The sample for v4 uses some of the same
 * numbers for books and pages, so the two lists are alternatives and cannot be joined as they
 * stand.
 */
export const DESKTOP_BOOKS = [alpha, handbook, beta];
