// @vitest-environment happy-dom
import { act, renderHook, waitFor } from '@testing-library/react';
import { createElement, type ReactNode } from 'react';
import { expect, test } from 'vitest';
import type { RepoOverview } from '#contract/reposync.js';
import { fakeQv } from '../../../../dev/fake-qv.js';
import { InSight } from '../../api/poll.js';
import { useRepoSync } from './use-repo-sync.js';
import { readStored } from '../../stores/stored-values.js';

test('only Refresh fetches, only a choice is stored, and coming back to the tab only loads the list', async () => {
  // This key matches neither 'a' nor 'b', so the hook falls back to the first project, 'a'.
  qvStored['qv.repoSync.project'] = 'unlinked';
  let keys = ['a', 'b'];
  const asked: string[] = [];
  fakeQv({
    'reposync:repos': () => keys.map(projectKey => ({ projectKey, root: `/${projectKey}`, github: null })),
    'reposync:overview'(key, fetch) {
      asked.push(`${fetch ? 'fetch' : 'look'} ${key}`);
      // Only a fetch fails. The check after refresh() expects this error next to the overview of
      // 'a' that was loaded before it.
      if (fetch) throw new Error('Gone.');
      return { repo: { root: `/${key}` }, github: { available: true } } as RepoOverview;
    },
  });
  // The wrapper reads this variable when it renders, so a change takes effect only at the next
  // rerender().
  let inSight = true;
  const wrapper = ({ children }: { children: ReactNode }) => createElement(InSight, { value: inSight }, children);
  const { result, rerender } = renderHook(useRepoSync, { wrapper });
  await waitFor(() => expect(result.current.overview?.repo.root).toBe('/a'));
  // The fallback to 'a' must not overwrite the user's stored key.
  expect(readStored('qv.repoSync.project')).toBe('unlinked');

  act(() => result.current.refresh());
  await waitFor(() => expect(result.current).toMatchObject({ error: 'Gone.', overview: { repo: { root: '/a' } } }));
  act(() => result.current.select('b'));
  await waitFor(() => expect(result.current.overview?.repo.root).toBe('/b'));
  expect(readStored('qv.repoSync.project')).toBe('b');

  // The third key proves that the list was read again.
  keys = ['a', 'b', 'c'];
  inSight = false;
  rerender();
  inSight = true;
  rerender();
  await waitFor(() => expect(result.current.repos).toHaveLength(3));
  // 'b' is looked up, not fetched, because selecting it clears the fetch flag. Reloading the list
  // leaves the key and root of 'b' unchanged, so no fourth call follows.
  expect(asked).toEqual(['look a', 'fetch a', 'look b']);
});
