import { useState } from 'react';
import { BookOpen, FilePlus, Forward, Link, SquareArrowOutUpRight, Unlink } from 'lucide-react';
import { taskKeyOf } from '#contract/task.js';
import { useAnswerInSight } from '../../../api/answer.js';
import { anyOf } from '../../../api/known-changes.js';
import type { TaskDetail } from '../../../api/task-detail.js';
import { markUserDone, useSettled } from '../../../api/user-busy.js';
import type { LinkedPage } from '../../../api/wiki-records.js';
import { fetchTaskWikiPages, unlinkWikiPage } from '../../../api/wiki-tasks.js';
import { Button } from '../../../kit/button.js';
import { cx } from '../../../kit/cx.js';
import { IconButton } from '../../../kit/icon-button.js';
import { InlineError } from '../../../kit/inline-error.js';
import { SectionCard } from '../../../kit/section-card.js';
import { Skeleton } from '../../../kit/skeleton.js';
import { toast } from '../../../kit/toaster.js';
import { Tooltip } from '../../../kit/tooltip.js';
import { HandoffDialog } from '../../handoff/index.js';
import { openWikiPreview } from '../../../shared/tabs/open-preview.js';
import type { Asked } from '../../../shared/tabs/user-asks.js';
import { openWikiInWeb, openWikiPageTab } from '../../../shared/tabs/open-wiki-page.js';
import { saveWithToast } from '../../../shared/fields/save-with-toast.js';
import { NewWikiPageForm, type WikiPageDraft } from './NewWikiPageForm.js';
import { RefreshButton } from '../../../kit/refresh-button.js';
import { useDraft } from '../../../stores/drafts.js';
import { WikiLinkDialog } from './WikiLinkDialog.js';

const TASK_WIKI_POLL_MS = 60_000;

interface TaskWikiSectionProps {
  task: TaskDetail;
  compact?: boolean;
}

interface PageRowProps extends TaskWikiSectionProps {
  page: LinkedPage;
  /** The page is no longer linked. */
  isGone: boolean;
  onUnlinked: () => void;
}

function PageRow({ page, task, compact, isGone, onUnlinked }: PageRowProps) {
  const { id, title, space } = page;
  const { source } = task;
  const [unlinking, setUnlinking] = useState(false);
  async function unlink() {
    setUnlinking(true);
    if (await saveWithToast(() => unlinkWikiPage(id, task.id, source))) onUnlinked();
    setUnlinking(false);
  }
  return (
    <li className={cx('flex h-8 items-center gap-1 rounded-md pr-0.5 pl-1 hover:bg-hover', isGone && 'invisible')}>
      <Tooltip label="Preview in the app">
        <button
          type="button"
          onClick={() => openWikiPreview({ id, title, source, taskKey: taskKeyOf(task) })}
          className="min-w-0 truncate rounded-sm text-left underline-offset-2 hover:underline"
        >
          {title}
        </button>
      </Tooltip>
      {!compact && space && <span className="max-w-1/3 flex-none truncate pl-1 text-sm text-muted-foreground">{space}</span>}
      <IconButton
        size="sm"
        label="Open in Wiki"
        icon={<SquareArrowOutUpRight />}
        onClick={() => openWikiPageTab(page, source)}
        className="ml-auto"
      />
      <IconButton
        size="sm"
        label="Unlink from this task"
        aria-label="Unlink page"
        icon={<Unlink />}
        busy={unlinking}
        onClick={() => void unlink()}
      />
    </li>
  );
}

function TaskWiki({ task, compact = false }: TaskWikiSectionProps) {
  const { source } = task;
  const {
    value: pages,
    error,
    loading,
    reload,
    patch,
  } = useAnswerInSight(() => fetchTaskWikiPages(task.id, source), [task.id, source], {
    every: TASK_WIKI_POLL_MS,
    isAbout: anyOf('wiki', source),
    keptAs: 'wiki pages of a task',
  });
  // An unlinked page leaves a gap until the user is done. Otherwise the next click would unlink another one.
  const rows = useSettled(pages);
  function showUnlinked(id: number): void {
    patch(linked => linked.filter(page => page.id !== id));
    reload();
  }
  const [linking, setLinking] = useState(false);
  const [creating, setCreating] = useState(false);
  const [draft, setDraft] = useDraft<WikiPageDraft>(`new page task ${source} ${task.id}`, { title: '' });
  const [handingOff, setHandingOff] = useState(false);

  function created(page: { id: number; title: string }, asked: Asked): void {
    setDraft(({ title }) => ({ title: title.trim() === page.title ? '' : title }));
    reload();
    const edit = () => void openWikiInWeb(page, source, true);
    if (asked.isAway()) {
      // The form stays open: without its field, the letters of the next title would be shortcuts.
      toast.success(`Created the wiki page "${page.title}".`, { action: { label: 'Open', onClick: edit } });
      return;
    }
    setCreating(false);
    edit();
  }
  return (
    <SectionCard
      title="Wiki"
      icon={<BookOpen />}
      count={pages?.length}
      actions={<RefreshButton name="Refresh wiki pages" loading={loading} onRefresh={reload} />}
    >
      {error && <InlineError message={`Wiki unavailable: ${error}`} onRetry={reload} retrying={loading} className="mb-1" />}
      {!pages && !error && <Skeleton className="h-5 w-2/3" />}
      {pages?.length === 0 && (
        <p className="text-muted-foreground">No wiki pages linked. Agents read linked pages before working on the task.</p>
      )}
      {pages && pages.length > 0 && (
        <ul className="-mx-1">
          {rows?.map(page => (
            <PageRow
              key={page.id}
              page={page}
              task={task}
              compact={compact}
              isGone={!pages.some(({ id }) => id === page.id)}
              onUnlinked={() => showUnlinked(page.id)}
            />
          ))}
        </ul>
      )}
      {creating ? (
        <NewWikiPageForm
          task={task}
          draft={draft}
          onDraft={change => setDraft(now => ({ ...now, ...change }))}
          onClose={() => setCreating(false)}
          onCreated={created}
        />
      ) : (
        <div className="mt-2 flex flex-wrap gap-2">
          <Button size="sm" icon={<Link />} onClick={() => setLinking(true)}>
            Link page
          </Button>
          <Button size="sm" icon={<FilePlus />} onClick={() => setCreating(true)}>
            New page
          </Button>
          <Button size="sm" icon={<Forward />} onClick={() => setHandingOff(true)}>
            Hand off
          </Button>
        </div>
      )}
      <WikiLinkDialog
        taskId={task.id}
        source={source}
        open={linking}
        onOpenChange={setLinking}
        onLinked={() => {
          markUserDone(); // the new page shows at once, even if others were just unlinked
          reload();
        }}
      />
      <HandoffDialog
        open={handingOff}
        onOpenChange={open => {
          setHandingOff(open);
          if (!open) reload();
        }}
        task={task}
      />
    </SectionCard>
  );
}

/** A task's wiki pages. Agents read them before they work on the task. */
export const TaskWikiSection = (props: TaskWikiSectionProps) => (
  // The key resets the list and the form when the task changes.
  <TaskWiki key={`${props.task.source} ${props.task.id}`} {...props} />
);
