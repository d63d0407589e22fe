// What the palette finds: tasks on the server, everything else by the words of its entry.
import { useEffect, useState } from 'react';
import { resolveProject } from '../../api/projects.js';
import { apiGet } from '../../api/request.js';
import { sentenceOf } from '../../api/sentence.js';
import type { CommandEntry } from '../../shared/CommandSections.js';

const SEARCH_DELAY_MS = 250;
const MIN_QUERY_CHARS = 2;
const TASK_LIMIT = 8;

export interface TaskHit {
  id: number;
  case_no: number;
  title: string;
  status_name?: string | null;
}

/** Every part of the query has to occur, in any order and also within a word. */
export function matchesQuery({ label, keywords = [] }: Pick<CommandEntry, 'label' | 'keywords'>, query: string): boolean {
  const words = [label, ...keywords].join(' ').toLowerCase();
  return query
    .toLowerCase()
    .split(/\s+/)
    .every(part => words.includes(part));
}

export async function searchPaletteTasks(projectUniqId: string, search: string): Promise<TaskHit[]> {
  const { id } = await resolveProject(projectUniqId);
  const { tasksByGroup } = await apiGet<{ tasksByGroup: Record<string, TaskHit[]> }>('/scrum/api/backlog', {
    ...{ project_id: id, group_by: 'none', page_size: TASK_LIMIT, search },
  });
  return Object.values(tasksByGroup).flat().slice(0, TASK_LIMIT);
}

export interface TaskSearch {
  hits: TaskHit[];
  /** Why there are none: one sentence. */
  error?: string;
  searching: boolean;
}

const NOTHING = { search: '', hits: [] as TaskHit[] };

/** Asks in a pause of the typing. Earlier hits stay until there are new ones; a failed search has none. */
export function useTaskSearch(projectUniqId: string | undefined, query: string): TaskSearch {
  const text = query.trim();
  const search = projectUniqId && text.length >= MIN_QUERY_CHARS ? `${projectUniqId} ${text}` : '';
  const [found, setFound] = useState<typeof NOTHING & { error?: string }>(NOTHING);
  if (!search && found !== NOTHING) setFound(NOTHING);
  useEffect(() => {
    if (!search) return;
    let late = false;
    const timer = setTimeout(() => {
      searchPaletteTasks(projectUniqId!, text).then(
        hits => late || setFound({ search, hits }),
        (e: unknown) => late || setFound({ search, hits: [], error: sentenceOf(e) }),
      );
    }, SEARCH_DELAY_MS);
    return () => {
      late = true;
      clearTimeout(timer);
    };
    // `search` says both.
    // oxlint-disable-next-line react/exhaustive-deps
  }, [search]);
  const { search: answered, ...rest } = found;
  return { ...rest, searching: answered !== search };
}
