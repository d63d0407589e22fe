import { useEffect, useRef, useState } from 'react';
import type { RepoOverview } from '#contract/reposync.js';
import { useAnswer, useAnswerInSight } from '../../api/answer.js';
import { keepAnswer, keptAnswer } from '../../api/kept-answers.js';
import { readStored, writeStored } from '../../stores/stored-values.js';

const PROJECT_KEY = 'qv.repoSync.project';

/** The linked repositories, read again whenever the tab comes to the front. Null until the first answer. */
function useLinkedRepos() {
  const { value, error, loading, reload } = useAnswerInSight(() => window.qv.repoSync.repos(), [], { freshFor: 0 });
  return { repos: error ? [] : (value ?? null), reposError: error, reposLoading: loading, reloadRepos: reload };
}

/** Where GitHub gives no answer, the pull requests that were known stay. */
async function askOverview(projectKey: string, fetch: boolean): Promise<RepoOverview> {
  const overview = await window.qv.repoSync.overview(projectKey, fetch);
  const { root, remoteUrl } = overview.repo;
  const { available, account, reason } = overview.github;
  const keptUnder = `pull requests of ${root}`;
  if (available) keepAnswer(keptUnder, overview);
  const known = keptAnswer(keptUnder) as RepoOverview | undefined;
  if (available || known?.repo.remoteUrl !== remoteUrl) return overview;
  const requestOf = new Map(known.branches.map(({ name, pr }) => [name, pr]));
  return {
    ...overview,
    github: { ...known.github, available, account, reason },
    branches: overview.branches.map(row => ({ ...row, pr: requestOf.get(row.name) ?? null })),
  };
}

export function useRepoSync() {
  const linked = useLinkedRepos();
  const [selected, setSelected] = useState<string | null>(null);
  const keys = linked.repos?.map(repo => repo.projectKey) ?? [];
  if (selected === null || !keys.includes(selected)) {
    const stored = readStored(PROJECT_KEY);
    const fallback = keys.find(key => key === stored) ?? keys[0] ?? null;
    if (fallback !== selected) setSelected(fallback);
  }

  // A project can be linked to another repository while this tab is open.
  const root = linked.repos?.find(repo => repo.projectKey === selected)?.root;
  const fetchNext = useRef(false);
  useEffect(() => {
    fetchNext.current = false;
  }, [selected, root]);
  const answer = useAnswer(selected !== null && (() => askOverview(selected, fetchNext.current)), [selected, root]);

  return {
    ...linked,
    selected,
    overview: answer.value,
    loading: answer.loading,
    error: answer.loading ? undefined : answer.error,
    /** Only the user's own choice is stored. */
    select(projectKey: string) {
      writeStored(PROJECT_KEY, projectKey);
      setSelected(projectKey);
    },
    /** Fetches first. Without that, the main process answers what it built last. */
    refresh() {
      fetchNext.current = true;
      answer.reload();
    },
  };
}
