/*
 * Lists what to do next in a repository, with a button to copy each command. groupNextSteps does
 * the grouping, ordering and command building, and the components here only lay out its result. A
 * group with one item becomes a plain row, and a larger one becomes a row that unfolds. Whether
 * all groups are listed is state of the section, while each unfolding row keeps its own. Commands
 * go to the clipboard and are not run.
 */
import { useMemo, useState, type ReactNode } from 'react';
import {
  ArrowDown,
  ArrowUp,
  Check,
  ChevronDown,
  Copy,
  FilePen,
  GitMerge,
  GitPullRequestCreate,
  ListChecks,
  RefreshCw,
  Trash2,
  TriangleAlert,
} from 'lucide-react';
import { counted } from '#contract/counted.js';
import type { RepoOverview, SuggestionCode } from '#contract/reposync.js';
import { withVisibleControls } from '#contract/text.js';
import { Badge } from '../../kit/badge.js';
import { Button } from '../../kit/button.js';
import { Callout } from '../../kit/callout.js';
import { cx } from '../../kit/cx.js';
import { ShowAll } from '../../kit/disclosure.js';
import { SectionCard } from '../../kit/section-card.js';
import { toneClasses } from '../../kit/tone.js';
import { copyToClipboard } from '../../shared/markup/copy.js';
import { groupNextSteps, type NextStepGroup, type NextStepItem } from './next-steps.js';
import { PullRequestChip } from './PullRequestChip.js';

/**
 * Groups arrive with the most urgent first, so those held back behind the "Show" button are the
 * least urgent. With 6 groups, 4 are listed and the button offers 2 more.
 */
const FIRST_GROUPS = 4;

/**
 * The Record type makes a new suggestion code fail to compile until it has an icon here.
 */
const STEP_ICONS: Record<SuggestionCode, ReactNode> = {
  conflicts: <TriangleAlert />,
  uncommitted: <FilePen />,
  pull: <ArrowDown />,
  'merge-main': <GitMerge />,
  'update-main': <RefreshCw />,
  'push-open-pr': <GitPullRequestCreate />,
  'open-pr': <GitPullRequestCreate />,
  push: <ArrowUp />,
  'delete-branch': <Trash2 />,
};

/**
 * Renders nothing for a null command, which groupNextSteps gives when a name is not fit for a
 * shell or a branch's upstream has another name. The step itself stays listed, just without a
 * button.
 */
const CopyCommandButton = ({ command }: { command: string | null }) =>
  command && (
    <Button
      size="sm"
      title="Copy command"
      className="max-w-[min(100%,22rem)]"
      trailing={<Copy className="ml-1 size-3 text-muted-foreground" />}
      onClick={() => void copyToClipboard(command, 'Command')}
    >
      <span className="font-mono font-normal">{command}</span>
    </Button>
  );

/**
 * The result has to be null, not an empty element, when there is no chip: SeveralSteps falls back
 * to the item's detail with ??.
 */
const chipOf = ({ suggestion, branch }: NextStepItem) =>
  suggestion.code === 'delete-branch' && branch?.pr ? <PullRequestChip pr={branch.pr} /> : null;

const IconTile = ({ code, tone }: NextStepGroup) => (
  <span className={cx('grid size-7 flex-none place-items-center rounded-md', toneClasses[tone].tint, toneClasses[tone].text)}>
    {STEP_ICONS[code]}
  </span>
);

/**
 * Built from spans alone because SeveralSteps puts it inside a button, where block elements such
 * as div or p are not valid HTML. The description can hold text from the suggestion, so control
 * characters in it are made visible.
 */
const Heading = ({ group, children }: { group: NextStepGroup; children?: ReactNode }) => (
  <span className="block min-w-0 flex-1 basis-60">
    <span className="flex items-center gap-2 font-medium">
      {group.title} {children}
    </span>
    <span className="block text-sm wrap-anywhere text-muted-foreground">{withVisibleControls(group.description)}</span>
  </span>
);

/**
 * min-w-0 lets the row shrink below the width of its content. Without it a long branch name or
 * command could push the row wider than the card.
 */
const wrappingRow = 'flex min-w-0 flex-1 flex-wrap items-center gap-x-3 gap-y-1';

/**
 * Leaves out item.detail: in a group of one the heading already carries the suggestion's text as
 * its description.
 */
const SingleStep = ({ group, item }: { group: NextStepGroup; item: NextStepItem }) => (
  <li className="flex gap-2.5 px-3 py-2">
    <IconTile {...group} />
    <div className={wrappingRow}>
      <Heading group={group}>{chipOf(item)}</Heading>
      <CopyCommandButton command={item.command} />
    </div>
  </li>
);

/**
 * Rows are keyed by branch name, which relies on a group holding at most one suggestion per
 * branch. The "All at once" row appears only for a clean-up of several branches whose names all
 * pass the shell check, for example "git branch -d old older".
 */
function SeveralSteps({ group }: { group: NextStepGroup }) {
  // Lost on unmount, so a group starts folded again after it shrinks to one item and SingleStep
  // takes its place, or after the list is cut back to the first groups.
  const [open, setOpen] = useState(false);
  return (
    <li>
      <button
        type="button"
        aria-expanded={open}
        onClick={() => setOpen(!open)}
        className="flex w-full gap-2.5 px-3 py-2 text-left focus-inset hover:bg-hover"
      >
        <IconTile {...group} />
        <Heading group={group} />
        <span className="flex flex-none items-center gap-2 self-center">
          <Badge tone={group.tone}>{group.items.length}</Badge>
          <ChevronDown className={cx('text-muted-foreground transition-transform', open && 'rotate-180')} />
        </span>
      </button>
      {open && (
        <ul className="flex flex-col gap-1.5 pt-0.5 pr-3 pb-2.5 pl-[50px]">
          {group.items.map(item => (
            <li key={item.suggestion.branch} className={wrappingRow}>
              <span title={withVisibleControls(item.suggestion.text)} className="max-w-full truncate font-mono text-sm">
                {withVisibleControls(item.suggestion.branch ?? '')}
              </span>
              <span className="grow text-sm text-muted-foreground">{chipOf(item) ?? item.detail}</span>
              <CopyCommandButton command={item.command} />
            </li>
          ))}
          {group.groupCommand && (
            <li className={wrappingRow}>
              <span className="grow text-sm font-medium">All at once</span>
              <CopyCommandButton command={group.groupCommand} />
            </li>
          )}
        </ul>
      )}
    </li>
  );
}

export function NextStepsSection({ overview }: { overview: RepoOverview }) {
  // Regroups only when the overview object changes, not when the list is expanded. Both hooks have
  // to stay above the early returns below, as React needs the same hooks in the same order at each
  // render.
  const groups = useMemo(() => groupNextSteps(overview), [overview]);
  const [expanded, setExpanded] = useState(false);
  const heading = { title: 'Next steps', icon: <ListChecks /> };
  // Has to come before the next check, which would otherwise report "Nothing to do" after a failed
  // read. Groups that were found are still listed despite such an error.
  if (groups.length === 0 && (overview.current.treeError || overview.branchesError)) return null; // there may be something to do
  // The claim to match GitHub is made only if the fetch succeeded. Otherwise the wording is
  // limited to what the clone knows, without the ok tone.
  if (groups.length === 0)
    return (
      <SectionCard {...heading}>
        {overview.fetchError ? (
          <Callout>Nothing to do, as far as this clone knows.</Callout>
        ) : (
          <Callout tone="ok" icon={<Check />}>
            Nothing to do. This clone matches GitHub.
          </Callout>
        )}
      </SectionCard>
    );
  // The items[0]! below holds because groupNextSteps drops codes without suggestions, so a group
  // has at least one item.
  return (
    <SectionCard flush count={groups.length} {...heading}>
      <ul className="divide-y">
        {(expanded ? groups : groups.slice(0, FIRST_GROUPS)).map(group =>
          group.items.length > 1 ? (
            <SeveralSteps key={group.code} group={group} />
          ) : (
            <SingleStep key={group.code} group={group} item={group.items[0]!} />
          ),
        )}
        {groups.length > FIRST_GROUPS && (
          <li className="p-1">
            <ShowAll expanded={expanded} onClick={() => setExpanded(!expanded)}>
              Show {counted(groups.length - FIRST_GROUPS, 'more step')}
            </ShowAll>
          </li>
        )}
      </ul>
      <p className="border-t px-3 py-1.5 text-sm text-muted-foreground">
        Suggestions only. Git Sync never runs git for you; copy a command into your terminal.
      </p>
    </SectionCard>
  );
}
