// An agent on this computer works through the running app, and the page shows it.
import { expect, test } from 'vitest';
import { connectAgent } from '../dev/bridge.js';
import type { ActivityEntry } from '../src/contract/bridge.js';
import type { Qv } from '../src/contract/channels.js';
import { until } from '../dev/test-app.js';
import { app, endSession, page } from './signed-in.js';

declare const qv: Qv;

test('an agent finds the app through its configuration file, and the page shows what it changes', async () => {
  const addresses = await until('the bridge', () => page.evaluate(() => qv.bridgeInfo()));
  expect(Object.keys(addresses)).toEqual(['mcpUrl', 'apiUrl']);
  await page.evaluate(() => {
    const seen: unknown[] = [];
    Object.assign(window, { seen });
    qv.onAgentActivity(entry => seen.push(entry));
  });

  const { url, headers } = await app.bridgeAddress();
  expect(url).toBe(addresses.mcpUrl);
  expect(app.output).toContain(`[bridge] listening on ${url}`);
  expect(app.output).not.toContain(headers['Authorization']!.slice('Bearer '.length));
  const agent = await connectAgent(url, headers);
  await agent.call('update_task', { task_id: '4', source: 'qd', title: 'Found by an agent' });

  const entry = await until('the entry', () => page.evaluate(() => (window as unknown as { seen: ActivityEntry[] }).seen[0]));
  expect(entry).toMatchObject({ tool: 'update_task', source: 'qd', taskId: 4, ok: true });
  expect(await page.evaluate(() => qv.agentActivity(4, 'qd'))).toEqual([entry]);
  expect(await page.evaluate(() => qv.agentActivity(5))).toEqual([]);
});

test('a handoff written in the window is sent in the same way', async () => {
  const handOn = (state: string) =>
    page.evaluate(state => qv.handoff.create({ task_id: '4', source: 'qd', state, summary: 'All done.' }).catch(String), state);
  expect(await handOn('needs_review')).toContain(
    'Give to_user and next_step, or use state done when nothing is left to hand on.',
  );
  expect(await handOn('done')).toMatchObject({ id: 4, key: 'ALP-4', state: 'done', to: null });
});

test('the next person to sign in cannot read what the agents of the last one did', async () => {
  const all = () => page.evaluate(() => qv.agentActivity());
  expect(await all()).not.toEqual([]);
  await endSession('bo.ray@quorvel.test');
  expect(await all()).toEqual([]);
});
