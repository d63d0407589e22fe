/*
 * Gathers the git feature's exports; the diff view's module is imported on demand.
 */
import { lazyView } from '../../shared/tabs/lazy-view.js';

export { pullRequestState } from './pull-request-state.js';
export { TaskGitSection } from './TaskGitSection.js';

export const ChangedFilesDiff = lazyView(async () => (await import('./diff/ChangedFilesDiff.js')).ChangedFilesDiff);
