import type { Source } from '#contract/data.js';
import { sourceOfProject, type Workbench } from '../workbench.js';
import type { HomeChat } from './records.js';

/** The server of a thread's project. It also has the wiki pages that the thread refers to, since a reference names none. */
export const sourceOfChat =
  ({ projectUniqId, projectSource }: Pick<HomeChat, 'projectUniqId' | 'projectSource'>) =>
  (state: Pick<Workbench, 'project' | 'projects'>): Source | undefined =>
    projectSource ?? sourceOfProject(projectUniqId)(state);
