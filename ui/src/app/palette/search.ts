// Searches for tasks on the server, and for everything else by the words of its entry.
import { searchForWords } from '#contract/text.js';
import { fetchBacklog } from '../../api/backlog.js';
import { resolveProject, type ProjectSummary } from '../../api/projects.js';
import { useSearch } from '../../shared/search/use-search.js';

const PALETTE_SEARCH_DELAY_MS = 250;
const PALETTE_MIN_QUERY_CHARS = 2;
const PALETTE_TASK_LIMIT = 8;

export interface TaskHit {
  id: number;
  case_no: number;
  title: string;
  status_name?: string | null;
}

async function searchPaletteTasks(project: ProjectSummary, search: string): Promise<TaskHit[]> {
  const { id, source } = await resolveProject(project.uniqId, project.source);
  const query = { project_id: id, group_by: 'none', page_size: PALETTE_TASK_LIMIT, search };
  const { tasksByGroup } = await fetchBacklog(query, source);
  return Object.values(tasksByGroup).flat().slice(0, PALETTE_TASK_LIMIT);
}

const NO_HITS: readonly TaskHit[] = [];

export function useTaskSearch(project: ProjectSummary | null, query: string, isAmongOthers: boolean) {
  const text = query.trim();
  const search = project && text.length >= PALETTE_MIN_QUERY_CHARS ? `${project.uniqId} ${text}` : '';
  const find = () => searchPaletteTasks(project!, text);
  const stillFits = ({ case_no, title }: TaskHit) => searchForWords(text)(`${project?.shortName}-${case_no}`, title);
  const { hits, error, searching } = useSearch(search, find, PALETTE_SEARCH_DELAY_MS, stillFits, isAmongOthers);
  return { hits: hits ?? NO_HITS, error, searching };
}
