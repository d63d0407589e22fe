/*
 * Loads a task's diff for the chosen mode and draws it as file cards, below a toolbar and the
 * collected review notes. The answer is parsed into a map of files by path, which feeds both the
 * cards and `useLineNotes`, where notes are matched to the lines. Half-written notes whose lines
 * have changed are offered above the cards instead. The notes themselves belong to the parent, the
 * mode is local state and the layout is a stored choice.
 */
import { useCallback, useMemo, useState } from 'react';
import { FileDiff } from 'lucide-react';
import type { ViewType } from 'react-diff-view';
import type { DiffMode, TaskDiffResult } from '#contract/taskgit.js';
import { withVisibleControls } from '#contract/text.js';
import { useAnswer } from '../../../api/answer.js';
import { cx } from '../../../kit/cx.js';
import { EmptyState } from '../../../kit/empty-state.js';
import { RefreshButton } from '../../../kit/refresh-button.js';
import { Segmented, type Segment } from '../../../kit/segmented.js';
import { Skeleton } from '../../../kit/skeleton.js';
import { LoadFailure } from '../../../kit/view-state.js';
import { EarlierText } from '../../../shared/fields/DraftNotes.js';
import { openRepoFilePreview } from '../../../shared/tabs/open-preview.js';
import { useStoredChoice } from '../../../stores/use-stored-choice.js';
import { parseDiffByPath } from '../diff/parse-diff.js';
import { ChangedFileCards } from './ChangedFileCards.js';
import { ReviewNotesPanel, type Review } from './ReviewNotesPanel.js';
import { useLineNotes } from './use-line-notes.js';

const LAYOUT_KEY = 'qv.taskDiff.viewType';
const DIFF_MODE_OPTIONS: Segment<DiffMode>[] = [
  { value: 'working', label: 'Uncommitted' },
  { value: 'branch', label: 'Branch vs base' },
];
const DIFF_LAYOUT_OPTIONS: Segment<ViewType>[] = [
  { value: 'unified', label: 'Unified' },
  { value: 'split', label: 'Split' },
];

/**
 * A reason given in `unavailable` wins over the general texts. Otherwise mode 'branch' with base
 * 'main' gives "No changes against main.", and without a base the text names "the base branch".
 */
const whyEmpty = ({ unavailable, mode, base }: TaskDiffResult): string =>
  unavailable ?? (mode === 'working' ? 'No uncommitted changes.' : `No changes against ${base ?? 'the base branch'}.`);

/** A task's uncommitted changes, or those of its branch, with review notes on their lines. */
export function TaskChangesView({ initialMode, ...review }: Review & { initialMode: DiffMode }) {
  // `review` is also kept whole, as `useLineNotes` and the panel take it as it is.
  const { task, identity, notes, onLeave } = review;
  const projectKey = task.project.uniq_id;
  // `initialMode` counts only on the first render. A later change of the prop does not move the
  // switch.
  const [mode, setMode] = useState(initialMode);
  const [layout, setLayout] = useStoredChoice(LAYOUT_KEY, DIFF_LAYOUT_OPTIONS, 'unified');
  // A change of the mode counts as a reload, so that the last answer stays visible until the next one is there.
  const {
    value: answer,
    error,
    loading,
    reload,
  } = useAnswer(() => window.qv.taskGit.diff(projectKey, identity, mode), [], {
    reloadOn: mode,
  });
  // Parsed again only for a new answer. The widgets in `useLineNotes` are memoized on this map, so
  // a new map on each render would rebuild them all.
  const parsed = useMemo(() => parseDiffByPath(answer?.diff ?? ''), [answer]);
  const lineNotes = useLineNotes(review, parsed);

  // Depends on `mode`, so that the preview opens with the comparison that is selected at the time
  // of the click. `onLeave` follows because the preview is another tab.
  const preview = useCallback(
    (path: string) => {
      openRepoFilePreview({ projectKey, task: identity, path, mode });
      onLeave();
    },
    [projectKey, identity, mode, onLeave],
  );

  // The order of the checks matters: an error hides even an answer that is still held, the
  // skeletons stand only until there is a first answer, and the empty state needs an answer to
  // explain itself.
  function content() {
    if (error) return <LoadFailure message={error} onRetry={reload} retrying={loading} />;
    if (!answer) return [1, 2, 3].map(block => <Skeleton key={block} className="h-24" />);
    if (answer.files.length === 0) return <EmptyState className="flex-1" icon={<FileDiff />} title={whyEmpty(answer)} />;
    return (
      <ChangedFileCards
        answer={answer}
        parsed={parsed}
        layout={layout}
        lineNotes={lineNotes}
        hasNotes={notes.length > 0}
        onPreview={preview}
      />
    );
  }

  return (
    <div className="flex min-h-0 flex-1 flex-col gap-2">
      <div className="flex flex-none flex-wrap items-center gap-2">
        <Segmented aria-label="What to compare" options={DIFF_MODE_OPTIONS} value={mode} onChange={setMode} />
        <Segmented
          aria-label="Diff layout"
          className="ml-auto"
          options={DIFF_LAYOUT_OPTIONS}
          value={layout}
          onChange={setLayout}
        />
        <RefreshButton size="md" name="Refresh changes" loading={loading} onRefresh={reload} />
      </div>
      {lineNotes.outdated.map(({ half, use, discard }) => (
        <EarlierText
          key={`${half.path} ${half.changeKey}`}
          text={half.text}
          when={`on line ${half.line} of ${withVisibleControls(half.path)}, which has changed`}
          onUse={use}
          onDiscard={discard}
        />
      ))}
      <ReviewNotesPanel {...review} branch={answer?.branch ?? 'the task branch'} />
      <div aria-busy={loading} className={cx('flex min-h-0 flex-1 flex-col gap-2', loading && answer && 'opacity-60')}>
        {content()}
      </div>
    </div>
  );
}
