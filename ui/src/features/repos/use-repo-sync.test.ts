// @vitest-environment happy-dom
import { act, renderHook, waitFor } from '@testing-library/react';
import { createElement, type ReactNode } from 'react';
import { expect, test } from 'vitest';
import type { BranchRow, GithubOverview, OverviewPullRequest, RepoOverview } from '#contract/reposync.js';
import { fakeQv } from '../../../../dev/fake-qv.js';
import { InSight } from '../../api/poll.js';
import { useRepoSync } from './use-repo-sync.js';
import { readStored } from '../../stores/stored-values.js';

test('only Refresh fetches, only a choice is stored, and a return to the tab reads the list alone', async () => {
  qvStored['qv.repoSync.project'] = 'unlinked';
  let keys = ['a', 'b'];
  const asked: string[] = [];
  fakeQv({
    'reposync:repos': () => keys.map(projectKey => ({ projectKey, root: `/${projectKey}`, github: null })),
    'reposync:overview'(key, fetch) {
      asked.push(`${fetch ? 'fetch' : 'look'} ${key}`);
      if (fetch) throw new Error('Gone.');
      return { repo: { root: `/${key}` }, github: { available: true } } as RepoOverview;
    },
  });
  let inSight = true;
  const wrapper = ({ children }: { children: ReactNode }) => createElement(InSight, { value: inSight }, children);
  const { result, rerender } = renderHook(useRepoSync, { wrapper });
  await waitFor(() => expect(result.current.overview?.repo.root).toBe('/a'));
  expect(readStored('qv.repoSync.project')).toBe('unlinked');

  act(() => result.current.refresh());
  await waitFor(() => expect(result.current).toMatchObject({ error: 'Gone.', overview: { repo: { root: '/a' } } }));
  act(() => result.current.select('b'));
  await waitFor(() => expect(result.current.overview?.repo.root).toBe('/b'));
  expect(readStored('qv.repoSync.project')).toBe('b');

  keys = ['a', 'b', 'c'];
  inSight = false;
  rerender();
  inSight = true;
  rerender();
  await waitFor(() => expect(result.current.repos).toHaveLength(3));
  expect(asked).toEqual(['look a', 'fetch a', 'look b']);
});

test('while GitHub gives no answer, the pull requests that were known stay, unless origin is another repository by now', async () => {
  const pr = { number: 1, title: 'Cart', head: 'cart' } as OverviewPullRequest;
  const known = { available: true, reason: null, account: 'ann', mineOpen: [pr], othersOpen: [], recentlyMerged: [] };
  const failed = { ...known, available: false, reason: 'Down.', mineOpen: [] };
  const overviewOf = (github: GithubOverview, remoteUrl = 'one') =>
    ({
      repo: { root: '/a', remoteUrl },
      branches: [
        { name: 'cart', pr: github.mineOpen[0] ?? null },
        { name: 'new', pr: null },
      ] as BranchRow[],
      github,
    }) as RepoOverview;
  let answer = overviewOf(known);
  fakeQv({
    'reposync:repos': () => [{ projectKey: 'a', root: '/a', github: null }],
    'reposync:overview': () => answer,
  });
  const { result } = renderHook(useRepoSync);
  await waitFor(() => expect(result.current.overview).toEqual(answer));

  answer = overviewOf(failed);
  for (let i = 0; i < 2; i++) {
    act(() => result.current.refresh());
    await waitFor(() => expect(result.current.loading).toBe(false));
    expect(result.current.overview).toEqual({
      ...overviewOf(known),
      github: { ...known, available: false, reason: 'Down.' },
    });
  }
  answer = overviewOf(failed, 'two');
  act(() => result.current.refresh());
  await waitFor(() => expect(result.current.overview).toEqual(answer));
});
