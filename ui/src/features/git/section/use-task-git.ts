import { useCallback, useEffect, useRef, useState } from 'react';
import type { BranchGithubState, TaskLocalAnswer } from '#contract/taskgit.js';
import { useNewest } from '../../../api/answer.js';
import { keepAnswer, keptAnswer } from '../../../api/kept-answers.js';
import { thisMoment, type Moment } from '../../../api/known-changes.js';
import { onPageEvent } from '../../../api/page-events.js';
import { useRenewal } from '../../../api/renewal.js';
import { sentenceOf } from '../../../api/sentence.js';
import type { TaskDetail } from '../../../api/task-detail.js';
import { toTaskIdentity } from '../../../shared/tasks/task-identity.js';

type GitAction = 'folder' | 'branch' | 'push' | 'pr' | 'merge';

interface Known {
  branch: string;
  github: BranchGithubState;
}

/** Where GitHub could not tell the pull request, the one that was known stays. */
function withKnownRequest(now: Known, old: Known | undefined): Known {
  if (!now.github.prError || old?.branch !== now.branch) return now;
  const { pr, prHasMore } = old.github;
  return { ...now, github: { ...now.github, pr, prHasMore } };
}

/** The same object for as long as it says the same: most edits of a task are nothing to git. */
function useTaskIdentity(task: TaskDetail) {
  const latest = toTaskIdentity(task);
  const [kept, setKept] = useState(latest);
  if (JSON.stringify(kept) !== JSON.stringify(latest)) setKept(latest);
  return kept;
}

/** A task's tab and the details pane show its section side by side. What is done in one has to show in the other. */
const mountedSections = new Set<{ taskUniqId: string; load: () => Promise<unknown> }>();

export type TaskGit = ReturnType<typeof useTaskGit>;

/** The git state of one task, and the one action that may run on it at a time. It is never polled. */
export function useTaskGit(task: TaskDetail) {
  const projectKey = task.project.uniq_id;
  const identity = useTaskIdentity(task);
  const keptUnder = `git ${task.source} ${projectKey} ${task.uniq_id}`;
  // The details pane comes anew with each tab, and a large repository takes seconds to answer.
  const [state, setState] = useState(() => keptAnswer(keptUnder) as TaskLocalAnswer | undefined);
  const [known, setKnown] = useState<Known>();
  const [loadError, setLoadError] = useState<string | null>(null);
  /** What the last action was refused for. It stays until the user does something else, however often the state is read. */
  const [refusal, setRefusal] = useState<string | null>(null);
  const [loading, setLoading] = useState(true);
  const [running, setRunning] = useState<GitAction | null>(null);
  const { begin } = useNewest();
  const asked = useRef<Moment>(null);
  const isReading = useRef(false);
  /** The question to GitHub whose answer still counts. */
  const underWay = useRef<{ branch: string }>(null);

  /** Nothing waits for GitHub, which may take minutes. Until then it is not asked the same again. */
  const askGithub = useCallback(
    async (branch: string) => {
      if (underWay.current?.branch === branch) return;
      const question = (underWay.current = { branch });
      const answer = await window.qv.taskGit.githubState(projectKey, branch).then(
        github => ({ github }),
        (e: unknown) => ({ error: sentenceOf(e) }),
      );
      if (underWay.current !== question) return;
      underWay.current = null;
      if ('error' in answer) setLoadError(answer.error);
      else setKnown(old => withKnownRequest({ branch, ...answer }, old));
    },
    [projectKey],
  );

  const read = useCallback(() => {
    const isNewest = begin();
    asked.current = thisMoment();
    isReading.current = true;

    return window.qv.taskGit
      .localState(projectKey, identity)
      .then(
        answer => {
          if (!isNewest()) return;
          setState(answer);
          keepAnswer(keptUnder, answer);
          setLoadError(null);
          if (answer.repo && answer.branch) void askGithub(answer.branch.name);
        },
        (e: unknown) => isNewest() && setLoadError(sentenceOf(e)),
      )
      .finally(() => {
        if (!isNewest()) return;
        isReading.current = false;
        setLoading(false);
      });
  }, [begin, askGithub, projectKey, identity, keptUnder]);

  /** After a change, which an answer of GitHub that is on its way may not know of. */
  const load = useCallback(() => {
    underWay.current = null;
    return read();
  }, [read]);
  useEffect(() => onPageEvent('qv:worktree-changed', uniqId => uniqId === task.uniq_id && void load()), [load, task.uniq_id]);
  useEffect(() => {
    const section = { taskUniqId: identity.taskUniqId, load };
    mountedSections.add(section);
    return () => void mountedSections.delete(section);
  }, [identity, load]);
  useEffect(() => void load(), [load]);
  // While the user was elsewhere, they may have merged on GitHub, and an agent or a terminal may have changed the worktree.
  useRenewal({ asked, freshFor: 0, isAsking: () => isReading.current, renew: () => void read() });

  /** Reads every section of this task anew. */
  async function readAll() {
    setLoading(true);
    const sections = [...mountedSections].filter(section => section.taskUniqId === identity.taskUniqId);
    await Promise.all(sections.map(section => section.load()));
  }

  /** Resolves once the state shows what is new. */
  function reload(): Promise<void> {
    setRefusal(null);
    return readAll();
  }

  /** Answers whether the work succeeded, once the state shows its result. */
  async function run(action: GitAction, work: () => Promise<unknown>): Promise<boolean> {
    setRunning(action);
    setRefusal(null);
    try {
      await work();
      // What GitHub said before no longer holds, and must not offer the same action again.
      if (action === 'pr' || action === 'merge') setKnown(undefined);
      await readAll();
      return true;
    } catch (e) {
      void readAll(); // what it was refused for may be news
      setRefusal(sentenceOf(e));
      return false;
    } finally {
      setRunning(null);
    }
  }

  /** For the button that starts the action: it spins for its own, and is disabled by any other. */
  const buttonFor = (action: GitAction) => ({ busy: running === action, disabled: running !== null && running !== action });

  /** Undefined until GitHub has answered. */
  const github = state?.repo && state.branch?.name === known?.branch ? known?.github : undefined;

  return { task, projectKey, identity, state, github, error: refusal ?? loadError, loading, running, reload, run, buttonFor };
}
