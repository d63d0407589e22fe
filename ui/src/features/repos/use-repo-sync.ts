import { useEffect, useRef, useState } from 'react';
import { useAnswer, useAnswerInSight } from '../../api/answer.js';
import { readStored, writeStored } from '../../stores/stored-values.js';

const PROJECT_KEY = 'qv.repoSync.project';

/** The linked repositories. They are read again whenever the tab comes to the front. Null until the first answer. */
function useLinkedRepos() {
  const { value, error, loading, reload } = useAnswerInSight(() => window.qv.repoSync.repos(), [], { freshFor: 0 });
  return { repos: error ? [] : (value ?? null), reposError: error, reposLoading: loading, reloadRepos: reload };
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

  // A project may be linked to another repository while this tab is open.
  const root = linked.repos?.find(repo => repo.projectKey === selected)?.root;
  const fetchNext = useRef(false);
  useEffect(() => {
    fetchNext.current = false;
  }, [selected, root]);
  const answer = useAnswer(selected !== null && (() => window.qv.repoSync.overview(selected, fetchNext.current)), [
    selected,
    root,
  ]);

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
    /** Fetches first. Otherwise the main process would return its last overview. */
    refresh() {
      fetchNext.current = true;
      answer.reload();
    },
  };
}
