// What the scripted model has Claude Code do when it is started on a task of the sample project.
import { escapeHtml } from '../../src/contract/escape-html.js';
import { WHO } from '../agents/model/demo.js';
import type { Model } from '../agents/model/model.js';
import type { Script, Step } from '../agents/model/script.js';

interface Task {
  key: string;
  title: string;
  id: string;
}

interface Change {
  file: string;
  from: string;
  to: string;
  /** For the comment on the task. */
  report: string;
}

export const FOUND_BUG = 'Download as PDF does nothing';

/** The sample tasks and defects that the scripts can really solve, by title. */
const KNOWN_CHANGES: Record<string, Change> = {
  'Totals are off by a cent with three tax rates': {
    file: 'invoice.js',
    from: 'Math.round(net * (1 + tax / 100))',
    to: 'net * (1 + tax / 100)',
    report: 'Each line was rounded, and then the total again. Now only the total is: invoice 2041 comes to 119.00.',
  },
  'Dark colours for the whole portal': {
    file: 'portal.css',
    from: 'color-scheme: light;',
    to: 'color-scheme: dark;',
    report: 'The portal now uses its dark colours.',
  },
  [FOUND_BUG]: {
    file: 'invoice.js',
    from: "throw new Error('The font for the PDF is missing.');",
    to: 'print();',
    report: '"Download as PDF" now opens the print dialog, which can save the invoice as a PDF file.',
  },
};

const newsLine = (title: string): Change => ({
  file: 'index.html',
  from: '<ul id="news">',
  to: `<ul id="news">\n          <li>${escapeHtml(title)}</li>`,
  report: `A script cannot do this task, so I only announced it on the page: "${title}" now leads the news.`,
});

const comment = ({ id }: Task, body: string): Step => ({
  call: 'quorvel/add_task_comment',
  with: { task_id: id, source: 'qd', body },
});
const browser = (tool: string, args = {}): Step => ({ call: `quorvel/browser_${tool}`, with: args });
const startDevServer: Step[] = [
  { call: 'Bash', with: { command: 'npm run dev', run_in_background: true } },
  { shell: 'npm run ready --silent' },
];

function work(task: Task, results: string, site: string): Step[] {
  const { file, from, to, report } = KNOWN_CHANGES[task.title] ?? newsLine(task.title);
  const editing: Step[] = [
    { call: 'quorvel/get_task', with: { task_id: task.id, source: 'qd' } },
    { read: file },
    { say: `The change belongs in ${file}.` },
    { call: 'Edit', with: { file_path: file, old_string: from, new_string: to } },
  ];
  if (!results.includes('has been updated')) return [...editing, { say: `I left ${file} as it was. Is the task done already?` }];
  return [
    ...editing,
    comment(task, report),
    ...startDevServer,
    { say: 'The dev server now runs in this worktree. Shall I show you the page?' },
    browser('open', { url: site }),
    { say: `${report}\n\nThe rest is yours, under Git on ${task.key}: Changes, Commit, Create pull request.` },
  ];
}

function test(task: Task, results: string, site: string): Step[] {
  const ref = Number(/\[(\d+)] button \W*Download as PDF/.exec(results)?.[1]);
  const looking = [...startDevServer, browser('open', { url: site }), browser('snapshot')];
  if (!ref) return [...looking, { say: 'I could not find the invoice in the preview, so nothing is tested.' }];
  const steps = 'Open invoice 2041 and click "Download as PDF".';
  const actual = 'No file comes, and the console shows an error.';
  const bug = { title: FOUND_BUG, description: `${steps} ${actual}`, task_key: task.key, source: 'qd' };
  const defect = {
    title: FOUND_BUG,
    steps_to_reproduce: steps,
    expected: 'The invoice comes as a PDF file.',
    actual,
    severity: 'major',
    project_id: 'p-alpha',
    task_id: task.id,
    source: 'qd',
  };
  return [
    ...looking,
    browser('click', { ref }),
    browser('report_bug', bug),
    { call: 'quorvel/create_defect', with: defect },
    comment(task, `Tried in the preview. I filed one defect: ${FOUND_BUG}. A new task has a picture of it.`),
    { say: `The test is over. I filed one defect: ${FOUND_BUG}.` },
  ];
}

const review = (task: Task): Step[] => [
  { shell: 'git diff origin/main' },
  comment(task, 'I read the changes of this branch. A script has no opinion of them.'),
  { say: 'I read the changes and left a comment.' },
];

const fixFoundBug: typeof work = (task, ...rest) => work({ ...task, title: FOUND_BUG }, ...rest);

/** The brief names the role that the agent was started in. */
function scriptFor(brief: string) {
  if (brief.includes('You are the QA agent')) return test;
  if (brief.includes('You are the code reviewer')) return review;
  if (brief.includes('fixing the defects') && brief.includes(FOUND_BUG)) return fixFoundBug;
  return work;
}

const followBrief =
  (site: string): Script =>
  ({ prompt, results }) => {
    const reading: Step[] = [{ say: `${WHO} I go by a script for this sample.` }, { read: /\S+\.md/.exec(prompt)![0] }];
    const [brief = ''] = results;
    const [, key, title, id] = /Task (\S+): "(.+)" \(task id (\d+),/.exec(brief) ?? [];
    if (!key || !title || !id)
      return [
        ...reading,
        { say: 'My script does not cover this, so this run ends here. For a real one: npm run demo -- --own-agents' },
      ];
    if (!key.startsWith('ALP-')) return [...reading, { say: 'My script only covers the tasks of the project Alpha.' }];
    return [...reading, ...scriptFor(brief)({ key, title, id }, results.join('\n'), site)];
  };

/** The request has its arguments written out, as in: task_id "4", state "ready_for_qa". */
const handOff: Script = ({ prompt }) => {
  const named = [...prompt.matchAll(/(\w+) "([^"]*)"/g)].map(([, name, value]) => [name!, value!] as const);
  const texts = { summary: 'Changed the sample page and opened it in the preview.', next_step: 'Try the page in the preview.' };
  return [
    { call: 'quorvel/create_handoff', with: { ...Object.fromEntries(named), ...texts } },
    { say: result => (result.trim().startsWith('{') ? 'The task is handed on.' : result) },
  ];
};

/** `site` is the address of the sample's dev server. */
export function teachTaskScripts(model: Model, site: string): void {
  model.follow('Read your full brief', followBrief(site));
  model.follow('Hand this task off now', handOff);
}
