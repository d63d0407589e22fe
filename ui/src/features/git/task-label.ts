import type { TaskIdentity } from '#contract/task.js';
import { numberOf } from '#contract/values.js';

/** "ABC-12", or "#12" in a project without a short name. */
export const taskLabel = ({ taskKey, caseNo }: TaskIdentity): string => taskKey ?? `#${numberOf(caseNo) ?? ''}`;

/** "ABC-12: Login page", the beginning of a commit message or a pull request's title. */
export const keyedTitle = ({ taskKey, title }: TaskIdentity): string => (taskKey ? `${taskKey}: ${title}` : title);
