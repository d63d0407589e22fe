// @vitest-environment happy-dom
import { renderHook, waitFor } from '@testing-library/react';
import { expect, test, vi } from 'vitest';
import type { ToolCatalogue } from '#contract/tools.js';
import { fakeQv } from '../../../dev/fake-qv.js';
import { loadTools, useTools } from './tools.js';

test('the tools are looked up once, again after a failure, and whenever a new search is requested', async () => {
  const found = (id: string) => ({ shells: [{ id }] }) as ToolCatalogue;
  const tools = vi.fn<(refresh?: boolean) => Promise<ToolCatalogue>>();
  fakeQv({ 'tools:list': tools });

  tools.mockRejectedValueOnce(new Error('Busy.')).mockResolvedValueOnce(found('bash')).mockResolvedValueOnce(found('zsh'));
  await expect(Promise.all([loadTools(), loadTools()])).rejects.toThrow('Busy.');
  expect(await Promise.all([loadTools(), loadTools()])).toEqual([found('bash'), found('bash')]);
  const { result: shown } = renderHook(useTools);
  await waitFor(() => expect(shown.current).toEqual(found('bash')));
  expect(await loadTools(true)).toEqual(found('zsh'));
  await waitFor(() => expect(shown.current).toEqual(found('zsh')));
  expect(await loadTools()).toEqual(found('zsh'));
  expect(tools.mock.calls).toEqual([[false], [false], [true]]);
});
