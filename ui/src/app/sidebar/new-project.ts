// What a new project needs, and how it is made.
import { lengthProblem } from '#contract/text.js';
import type { ProjectSummary } from '../../api/projects.js';
import { anyText } from '../../api/readers.js';
import { requireRecord, requestApi } from '../../api/request.js';
import type { Source } from '../../api/source.js';
import { refreshProjects } from '../../stores/use-project.js';
import { useWorkbench } from '../../stores/workbench.js';

const PROJECT_NAME_MAX_CHARS = 100;
const SHORT_NAME_MAX_CHARS = 10;
const PROJECT_DESCRIPTION_MAX_CHARS = 2000;
const DERIVED_SHORT_NAME_CHARS = 5;
const NEW_PROJECT_STATUS = 1;

/** The initials of several words, the beginning of a single one. */
export function deriveShortName(name: string): string {
  const words = name.split(/[^A-Za-z0-9]+/).filter(Boolean);
  const letters = words.length > 1 ? words.map(word => word[0]).join('') : (words[0] ?? '');
  return letters.slice(0, DERIVED_SHORT_NAME_CHARS).toUpperCase();
}

/** Returns a sentence for the user if something is wrong, else null. */
export function newProjectProblem(name: string, shortName: string, description = ''): string | null {
  if (!name.trim()) return 'Enter a project name.';
  if (name.trim().length > PROJECT_NAME_MAX_CHARS) return `The name can be at most ${PROJECT_NAME_MAX_CHARS} characters.`;
  if (!shortName.trim()) return 'Enter a short name.';
  if (shortName.trim().length > SHORT_NAME_MAX_CHARS) return `The short name can be at most ${SHORT_NAME_MAX_CHARS} characters.`;
  return lengthProblem('the description', description, PROJECT_DESCRIPTION_MAX_CHARS);
}

export interface NewProject {
  name: string;
  shortName: string;
  description: string;
  source: Source;
}

/** Creates the project and switches to it. If it was created, but the lists cannot be loaded again, that is not reported as a failure. */
export async function createProject(asked: NewProject): Promise<ProjectSummary> {
  const { source } = asked;
  const [name, shortName, description] = [asked.name.trim(), asked.shortName.trim(), asked.description.trim()];
  const answer = await requestApi({
    method: 'POST',
    path: '/projects/api/projects/action',
    body: { action: 'create', name, shortName, description, status: NEW_PROJECT_STATUS },
    source,
  });
  const uniqId = anyText(requireRecord(answer)['uniqId']);
  await refreshProjects([source]);
  const { projects, setProject } = useWorkbench.getState();
  const listed = projects.find(other => other.uniqId === uniqId && other.source === source);
  const project = listed ?? { uniqId, name, shortName, source };
  setProject(project);
  return project;
}
