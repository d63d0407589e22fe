// Groups Git Sync's suggestions by kind, with the command for each.
import type { BranchRow, RepoOverview, SuggestionCode, SyncSuggestion } from '#contract/reposync.js';
import type { Tone } from '../../kit/tone.js';
import { commits } from './current-branch.js';

const STEP_ORDER: SuggestionCode[] = [
  'conflicts',
  'uncommitted',
  'pull',
  'merge-main',
  'update-main',
  'push-open-pr',
  'open-pr',
  'push',
  'delete-branch',
];

/** Git allows names such as "a;b" and "$(id)", which a shell would execute, and "+main", which would push by force. */
const HARMLESS_NAME = /^(?![+-])[\p{L}\p{N}._/+@-]+$/u;

type Advice = Pick<RepoOverview, 'suggestions' | 'branches' | 'current' | 'defaultBranch'>;

export interface NextStepItem {
  suggestion: SyncSuggestion;
  branch: BranchRow | null;
  /** The item's own text in a group of several items. */
  detail: string;
  command: string | null;
}

export interface NextStepGroup {
  code: SuggestionCode;
  items: NextStepItem[];
  tone: Tone;
  title: string;
  description: string;
  /** One command that does the same as those of all items. */
  groupCommand: string | null;
}

/** The command, unless a name in it would be unsafe to paste. */
const ifHarmless = (command: string, ...names: string[]): string | null =>
  names.every(name => HARMLESS_NAME.test(name)) ? command : null;

/** Null for a branch whose upstream has another name. */
function pushCommand({ name, upstream }: BranchRow): string | null {
  const [remote = '', ...path] = upstream?.split('/') ?? [];
  return path.join('/') === name ? ifHarmless(`git push ${remote} ${name}`, remote, name) : null;
}

/** Another branch is merged in the folder where it is checked out, such as a task's worktree. */
const pullElsewhere = ({ worktree }: BranchRow): string | null =>
  worktree && ifHarmless(`git -C ${worktree} pull --no-rebase`, worktree);

const deleteCommand = (names: string[]) => ifHarmless(`git branch -d ${names.join(' ')}`, ...names);

function stepCommand({ code, branch }: SyncSuggestion, row: BranchRow | null, { current, defaultBranch }: Advice): string | null {
  const [name, main] = [branch ?? '', defaultBranch.name];
  const pull = current.ahead ? 'git pull --no-rebase' : 'git pull --ff-only'; // without new commits here, there is nothing to merge
  // A branch from origin's default branch follows that one. Unless both names are given, git refuses the push, or pushes there.
  const followsMain = name !== main && current.upstream === `origin/${main}`;
  const push = followsMain ? ifHarmless(`git push -u origin ${name}:${name}`, name) : 'git push';
  const commands: Record<SuggestionCode, string | null> = {
    conflicts: 'git status',
    uncommitted: 'git status',
    pull: name === current.branch ? pull : row && pullElsewhere(row),
    'merge-main': ifHarmless(`git merge origin/${main}`, main),
    // Git does not fetch into a branch that is checked out.
    'update-main': row?.worktree ? pullElsewhere(row) : ifHarmless(`git fetch origin ${main}:${main}`, main),
    'push-open-pr': ifHarmless(`git push -u origin ${name}`, name),
    'open-pr': ifHarmless(`gh pr create --base ${main}`, main),
    push: name === current.branch ? push : row && pushCommand(row),
    'delete-branch': deleteCommand([name]),
  };
  return commands[code];
}

function stepDetail({ code, text }: SyncSuggestion, row: BranchRow | null): string {
  if (code === 'push' && row?.upstream) return `${commits(row.ahead)} not on ${row.upstream}`;
  if (code === 'delete-branch' && row) return row.pr?.state === 'MERGED' ? `#${row.pr.number} merged` : 'Upstream gone';
  return text;
}

type Heading = Pick<NextStepGroup, 'tone' | 'title'> & { description?: string };

function nextStepHeading(code: SuggestionCode, count: number, main: string): Heading {
  const branches = `${count} branches`;
  if (count > 1 && code === 'push')
    return {
      tone: 'info',
      title: `Push ${branches}`,
      description: `${branches} have commits that are not on their upstream yet.`,
    };
  if (count > 1 && code === 'delete-branch') {
    const description = `${branches} were merged or lost their upstream and can be deleted locally.`;
    return { tone: 'muted', title: `Clean up ${branches}`, description };
  }
  const headings: Record<SuggestionCode, Heading> = {
    conflicts: { tone: 'danger', title: 'Resolve conflicts' },
    uncommitted: { tone: 'warning', title: 'Commit changes' },
    pull: { tone: 'warning', title: 'Pull' },
    'merge-main': { tone: 'warning', title: `Update from ${main}` },
    'update-main': { tone: 'warning', title: `Update local ${main}` },
    'push-open-pr': { tone: 'info', title: 'Push and open pull request' },
    'open-pr': { tone: 'ok', title: 'Open pull request' },
    push: { tone: 'info', title: 'Push' },
    'delete-branch': { tone: 'muted', title: 'Clean up' },
  };
  return headings[code];
}

/** The most urgent group first. */
export function groupNextSteps(overview: Advice): NextStepGroup[] {
  return STEP_ORDER.flatMap(code => {
    const suggestions = overview.suggestions.filter(suggestion => suggestion.code === code);
    const [first] = suggestions;
    if (!first) return [];
    const items = suggestions.map(suggestion => {
      const branch = overview.branches.find(row => row.name === suggestion.branch) ?? null;
      return { suggestion, branch, detail: stepDetail(suggestion, branch), command: stepCommand(suggestion, branch, overview) };
    });
    const isCleanUp = code === 'delete-branch' && items.length > 1;
    const groupCommand = isCleanUp ? deleteCommand(suggestions.map(({ branch }) => branch ?? '')) : null;
    const { tone, title, description = first.text } = nextStepHeading(code, items.length, overview.defaultBranch.name);
    return { code, items, tone, title, description, groupCommand };
  });
}
