import { useCallback, useContext, useEffect, useRef, useState } from 'react';
import type { TaskIdentity } from '#contract/task.js';
import type { PullRequestLookup, TaskLocalAnswer } from '#contract/taskgit.js';
import { useNewest } from '../../../api/answer.js';
import { onPageEvent } from '../../../api/page-events.js';
import { InSight } from '../../../api/poll.js';
import { sentenceOf } from '../../../api/sentence.js';
import type { TaskDetail } from '../../../api/task-detail.js';
import { toast, UNTIL_DISMISSED } from '../../../kit/toaster.js';
import { toTaskIdentity } from '../../../shared/tasks/task-identity.js';
import { keyedTitle } from '../task-label.js';

type GitAction = 'folder' | 'branch' | 'push' | 'pr' | 'merge';

/** The object changes only with its content, since git does not depend on most changes of a task. */
function useTaskIdentity(task: TaskDetail) {
  const latest = toTaskIdentity(task);
  const [kept, setKept] = useState(latest);
  if (JSON.stringify(kept) !== JSON.stringify(latest)) setKept(latest);
  return kept;
}

/** A task's tab and the details pane may both show this section. What is read for one of them is also shown in the other. */
const mountedSections = new Set<{
  taskUniqId: string;
  follow: (reading: Promise<TaskLocalAnswer>) => Promise<unknown>;
  forgetLookup: () => void;
}>();
const sectionsOf = (taskUniqId: string) => [...mountedSections].filter(section => section.taskUniqId === taskUniqId);

/** The id of the one toast that says why a task's last push was refused. It goes when a later one succeeds. */
export const refusalToastOf = ({ taskUniqId }: TaskIdentity) => `git ${taskUniqId}`;

export type TaskGit = ReturnType<typeof useTaskGit>;

/** The git state of one task, and its one running action. The state is read when the tab comes to the front, and after a change. */
export function useTaskGit(task: TaskDetail) {
  const projectKey = task.project.uniq_id;
  const identity = useTaskIdentity(task);
  const [state, setState] = useState<TaskLocalAnswer>();
  const [known, setKnown] = useState<{ branch: string; lookup: PullRequestLookup }>();
  const [loadError, setLoadError] = useState<string | null>(null);
  /** The error of the last action. It stays until the user does something else. */
  const [refusal, setRefusal] = useState<string | null>(null);
  const [loading, setLoading] = useState(true);
  const [running, setRunning] = useState<GitAction | null>(null);
  const { begin } = useNewest();
  const box = useRef<HTMLDivElement>(null);

  /** Resolves without GitHub, whose answer may take minutes. */
  const follow = useCallback(
    (reading: Promise<TaskLocalAnswer>) => {
      const isNewest = begin();
      const fail = (e: unknown) => isNewest() && setLoadError(sentenceOf(e));
      async function lookUpPullRequest(branch: string) {
        const lookup = await window.qv.taskGit.lookUpPullRequest(projectKey, branch);
        if (isNewest()) setKnown({ branch, lookup });
      }
      function show(answer: TaskLocalAnswer) {
        if (!isNewest()) return;
        setState(answer);
        setLoadError(null);
        if (answer.repo && answer.branch) lookUpPullRequest(answer.branch.name).catch(fail);
      }
      return reading.then(show, fail).then(() => isNewest() && setLoading(false));
    },
    [begin, projectKey],
  );
  useEffect(() => {
    const section = { taskUniqId: identity.taskUniqId, follow, forgetLookup: () => setKnown(undefined) };
    mountedSections.add(section);
    return () => void mountedSections.delete(section);
  }, [identity, follow]);

  const read = useCallback(async () => {
    const sections = sectionsOf(identity.taskUniqId);
    if (sections.length === 0) return;
    const reading = window.qv.taskGit.localState(projectKey, identity);
    await Promise.all(sections.map(section => section.follow(reading)));
  }, [projectKey, identity]);
  const isTabInFront = useContext(InSight);
  useEffect(() => {
    if (isTabInFront) void read(); // an agent may have worked on the branch meanwhile
  }, [isTabInFront, read]);
  useEffect(() => onPageEvent('qv:worktree-changed', uniqId => uniqId === task.uniq_id && void read()), [read, task.uniq_id]);

  function readAgain(): Promise<void> {
    setLoading(true);
    return read();
  }

  /** Resolves once the new state is shown. */
  function reload(): Promise<void> {
    setRefusal(null);
    return readAgain();
  }

  /** Resolves to whether the action succeeded, once the state shows its result. */
  async function run(action: GitAction, work: () => Promise<unknown>): Promise<boolean> {
    const toastId = refusalToastOf(identity);
    setRunning(action);
    setRefusal(null);
    try {
      await work();
      toast.dismiss(toastId);
      // GitHub's earlier answer is out of date, and must not offer the same action again.
      if (action === 'pr' || action === 'merge') sectionsOf(identity.taskUniqId).forEach(section => section.forgetLookup());
      await readAgain();
      return true;
    } catch (e) {
      void readAgain(); // the reason may be something new, such as a colleague's commits
      setRefusal(sentenceOf(e));
      // The user may have gone on to another task or tab, and would believe that it succeeded.
      const isInSight = box.current?.checkVisibility();
      if (isInSight) toast.dismiss(toastId);
      else toast.error(sentenceOf(e), { id: toastId, description: keyedTitle(identity), ...UNTIL_DISMISSED });
      return false;
    } finally {
      setRunning(null);
    }
  }

  /** The state of the button for an action: it spins during its own, and is disabled during any other. */
  const buttonFor = (action: GitAction) => ({ busy: running === action, disabled: running !== null && running !== action });

  /** Undefined until GitHub has answered. */
  const lookup = state?.repo && state.branch?.name === known?.branch ? known?.lookup : undefined;

  return {
    box,
    task,
    projectKey,
    identity,
    state,
    lookup,
    error: refusal ?? loadError,
    isRefused: refusal !== null,
    loading,
    running,
    reload,
    run,
    buttonFor,
  };
}
