/*
 * Shows a filterable list of tasks beside a pane for the selected one. The project, window and
 * search filters feed one request, and its answer passes through `useSteady` before the list and
 * the selection use it. Choosing a row sets both the selection and the open state of the detail.
 * When a local session gets linked at the bottom of the list, a counter goes up, which reloads the
 * list and is also handed to the detail pane.
 */
import { useState } from 'react';
import { MessagesSquare } from 'lucide-react';
import { fetchThreads } from '../../api/agent-board.js';
import { useAnswerInSight } from '../../api/answer.js';
import { isV4 } from '../../api/source.js';
import { EmptyState } from '../../kit/empty-state.js';
import { InlineError } from '../../kit/inline-error.js';
import { ListDetail } from '../../kit/list-detail.js';
import { List } from '../../kit/list.js';
import { RowsPlaceholder } from '../../kit/placeholders.js';
import { ScrollArea } from '../../kit/scroll-area.js';
import { SearchField } from '../../kit/search-field.js';
import { Select } from '../../kit/select.js';
import { useSteady } from '../../kit/use-steady.js';
import { Toolbar, ViewHeader } from '../../kit/view.js';
import { useDebounced } from '../../shared/search/use-debounced.js';
import { useWorkbench } from '../../stores/workbench.js';
import { ThreadRow } from './ThreadRow.js';
import { ThreadTaskPane } from './ThreadTaskPane.js';
import { UnlinkedLocalSessions } from './UnlinkedLocalSessions.js';

/**
 * The select works with strings while the state holds a number, so the value is converted both
 * ways: 14 is shown as '14', and choosing '30' stores 30.
 */
const THREAD_WINDOWS = [7, 14, 30, 90].map(days => ({ value: String(days), label: `${days} days` }));
const THREAD_SEARCH_DEBOUNCE_MS = 300;

/** The tasks that agents have worked on, beside the AI work of the chosen one. */
export function ThreadsView() {
  const projects = useWorkbench(state => state.projects);
  const [project, setProject] = useState('all');
  const [days, setDays] = useState(14);
  const [text, setText] = useState('');
  // Trimmed before the delay, so a search of nothing but spaces gives '' and counts as no search.
  const q = useDebounced(text.trim(), THREAD_SEARCH_DEBOUNCE_MS);
  const [linksMade, setLinksMade] = useState(0);
  // 'all' and an empty search are left out of the request instead of being sent as values: the
  // defaults ask for just `{ days: 14 }`.
  const ask = () => fetchThreads({ days, ...(project !== 'all' && { project }), ...(q && { q }) });
  const { value: latest, error, loading, reload } = useAnswerInSight(ask, [project, days, q], { reloadOn: linksMade });
  const { value: rows, onPointerMove } = useSteady(latest);

  // The selection survives a reload, and moves only when the new list no longer has the selected task.
  const [selectedId, setSelectedId] = useState<number>();
  // With 7 selected and rows 3, 7, 9 it stays 7. If 7 is gone it becomes 3, the first row, and
  // with an empty list undefined. Until there are rows, the selection is left as it is.
  const stillSelected = rows ? (rows.find(({ task }) => task.id === selectedId) ?? rows[0])?.task.id : selectedId;
  // Set while rendering, so React renders again before the old selection is painted. The
  // comparison is what ends this: without it each render would ask for another.
  if (stillSelected !== selectedId) setSelectedId(stillSelected);
  const [detailOpen, setDetailOpen] = useState(false);
  // Only a choice by the user opens the detail. The automatic selection above leaves `detailOpen`
  // alone.
  function select(taskId: number): void {
    setSelectedId(taskId);
    setDetailOpen(true);
  }

  const projectOptions = [
    { value: 'all', label: 'All projects' },
    ...projects.filter(each => !isV4(each)).map(({ uniqId, name }) => ({ value: uniqId, label: name })),
  ];
  const list = (
    <>
      <ViewHeader
        title={
          <span className="flex items-center gap-2">
            <MessagesSquare className="text-muted-foreground" />
            AI Threads
          </span>
        }
        count={rows?.length}
      />
      <Toolbar aria-label="Filters" className="py-2!">
        <SearchField label="Search tasks" value={text} onChange={setText} className="w-full" />
        <Select aria-label="Project" options={projectOptions} value={project} onChange={setProject} className="min-w-0 flex-1" />
        <Select
          aria-label="Window"
          options={THREAD_WINDOWS}
          value={String(days)}
          onChange={chosen => setDays(Number(chosen))}
          className="w-24! flex-none"
        />
      </Toolbar>
      <ScrollArea className="flex-1" onPointerMove={onPointerMove}>
        {error && (
          <InlineError className="m-3" message={`AI threads unavailable: ${error}`} onRetry={reload} retrying={loading} />
        )}
        {!rows && !error && <RowsPlaceholder rows={4} twoLines />}
        {rows?.length === 0 && (
          <p className="px-6 py-8 text-center text-balance text-muted-foreground">
            No agent sessions are linked to tasks in this window.
          </p>
        )}
        <List>
          {rows?.map(row => (
            <ThreadRow key={row.task.id} row={row} selected={row.task.id === selectedId} onOpen={() => select(row.task.id)} />
          ))}
        </List>
        <UnlinkedLocalSessions days={days} hidden={q !== ''} onLinked={() => setLinksMade(count => count + 1)} />
      </ScrollArea>
    </>
  );
  // The key gives each task a pane of its own, so state from the previous task is not carried
  // over.
  return (
    <ListDetail list={list} listLabel="AI Threads" listWidth={320} detailOpen={detailOpen} onBack={() => setDetailOpen(false)}>
      {selectedId !== undefined && <ThreadTaskPane key={selectedId} taskId={selectedId} linksMade={linksMade} />}
      {rows?.length === 0 && (
        <EmptyState className="flex-1" icon={<MessagesSquare />} title="Pick a task to see its AI thread." />
      )}
    </ListDetail>
  );
}
