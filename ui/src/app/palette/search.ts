// Searches for tasks on the server, and for everything else by the words of its entry.
import { searchForWords } from '#contract/text.js';
import { findByNumber } from '../../api/agent-board.js';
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
  const byNumber = findByNumber(search, project);
  const [numbered, { tasksByGroup }] = await Promise.all([byNumber.catch(() => []), fetchBacklog(query, source)]);
  const others = Object.values(tasksByGroup).flat();
  if (others.length === 0) await byNumber; // if this has failed, "Nothing found." would not be true
  return [...numbered, ...others.filter(task => task.id !== numbered[0]?.id)].slice(0, PALETTE_TASK_LIMIT);
}

const NO_HITS: readonly TaskHit[] = [];

export function useTaskSearch(project: ProjectSummary | null, query: string, isAmongOthers: boolean) {
  const text = query.trim();
  const search = project && text.length >= PALETTE_MIN_QUERY_CHARS ? `${project.uniqId} ${text}` : '';
  const find = () => searchPaletteTasks(project!, text);
  // Not by its number, or Enter would open ALP-12 for "ALP-1".
  const stillFits = ({ title }: TaskHit) => searchForWords(text)(title);
  const { hits, error, searching } = useSearch(search, find, PALETTE_SEARCH_DELAY_MS, stillFits, isAmongOthers);
  return { hits: hits ?? NO_HITS, error, searching };
}
