import { SOURCE_DESKTOP, type Source } from '#contract/data.js';
import { sourceOfProject, type Workbench } from '../workbench.js';
import type { HomeChat } from './records.js';

/** The server of the wiki pages to which a thread refers, since a reference does not name its server. */
export const wikiSourceOf =
  (chat: Pick<HomeChat, 'projectUniqId' | 'projectSource'> | undefined) =>
  (state: Pick<Workbench, 'project' | 'projects'>): Source =>
    chat?.projectSource ?? sourceOfProject(chat?.projectUniqId)(state) ?? state.project?.source ?? SOURCE_DESKTOP;
