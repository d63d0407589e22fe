// The real agent tools in terminal tabs and in the details pane, and what a tab does for its task.
import { mkdir, readdir, readFile, writeFile } from 'node:fs/promises';
import { basename, join } from 'node:path';
import { expect, test } from 'vitest';
import { PLAIN_GIT, checkoutAt } from '../dev/github/checkout.js';
import { until } from './app.js';
import { app, beforeStart, button, desktop, model, page, startAnew, withAgents } from './signed-in.js';
import { enter, panes, shows, startWithTerminal, type } from './terminal.js';

const shop = () => checkoutAt(join(app.folder, 'shop'));
const onTask = () => ({ cwd: shop().folder, projectKey: 'p-alpha', taskId: 4 });

withAgents(['claude', 'codex', 'opencode'], { trusted: ['shop'] });
beforeStart(async env => {
  Object.assign(env, PLAIN_GIT);
  await mkdir(shop().folder);
  shop().git('init', '--quiet', '--initial-branch=main');
  shop().commit('Start', { 'cart.txt': 'one\ntwo\n' });
  const file = join(app.dataDir, 'settings.json');
  const settings = JSON.parse(await readFile(file, 'utf8')) as object;
  await writeFile(file, JSON.stringify({ ...settings, projectFolders: { 'p-alpha': shop().folder } }));
});

/** Calls an action of the workbench's store, as the screens do that start agents. A stored tab never has a prompt. */
const act = (action: string, argument: object) =>
  page.evaluate(
    async ([name, given]) => {
      type Store = { getState?: () => Record<string, (argument: object) => void> };
      const load = new Function('url', 'return import(url)') as (url: string) => Promise<Record<string, Store | undefined>>;
      const scripts = [
        ...document.querySelectorAll<HTMLScriptElement | HTMLLinkElement>('script[type=module], [rel=modulepreload]'),
      ];
      const modules = await Promise.all(scripts.map(script => load('src' in script ? script.src : script.href)));
      const states = modules.flatMap(module => Object.values(module)).map(value => value?.getState?.());
      states.find(state => state?.[name])![name]!(given);
    },
    [action, argument] as const,
  );

test.each(['claude', 'codex', 'opencode'])('%s starts with a brief and comments on its task', async toolId => {
  const comment = { call: 'quorvel/add_task_comment', with: { task_id: '4', source: 'qd', body: `${toolId} was here` } };
  model.on(`Go, ${toolId}`, { wait: 1000 }, { shell: 'true' }, comment, { say: 'All is done.' });
  await startAnew();
  await act('openTab', {
    kind: 'terminal',
    title: toolId,
    params: { ...onTask(), toolId, prompt: `Go, ${toolId}`, autoApprove: 1 },
  });
  await shows('All is done.');
  await page.getByRole('region', { name: 'Agent actions' }).getByText('via MCP').first().waitFor();
  expect(JSON.stringify(desktop.log())).toContain(`${toolId} was here`);
  await button('Checkpoints').click();
  await page
    .getByRole('menuitem', { name: /Agent session opened/ })
    .first()
    .waitFor();
});

test('a tab reverts its folder to a checkpoint, and tells its task', async () => {
  await startWithTerminal(onTask());
  await button('Hand off').waitFor();
  await button('Checkpoints').click();
  await page.getByRole('menuitem', { name: 'Save checkpoint' }).click();
  await page.getByText('Checkpoint 1 saved.').waitFor();
  await panes().click();
  await enter('echo three >> cart.txt; touch new.txt; echo chan""ged');
  await shows(/^changed$/m);

  await button('Send').click();
  await page.getByRole('menuitem', { name: 'Add to task as comment' }).click();
  await page.getByText(/^Added to .*-4 as a comment/).waitFor();

  await button('Checkpoints').click();
  await page.getByRole('menuitem', { name: /Saved by hand/ }).click();
  await page.getByRole('dialog').getByRole('region', { name: 'cart.txt' }).getByText('three').waitFor();
  await button('Revert files').click();
  await button(/^Add note to/).click();
  await page.getByText(/^Note added to/).waitFor();
  expect(shop().git('status', '--short')).toBe('');
  expect(JSON.stringify(desktop.log())).toContain('1 files restored, 1 removed.');
});

test('a session is resumed in the details pane, runs on out of sight, and stops with its button', async () => {
  model.on('Remember this', { say: 'It is remembered.' });
  await startAnew();
  await act('openTab', { kind: 'terminal', title: 'Claude', params: { ...onTask(), toolId: 'claude', prompt: 'Remember this' } });
  await shows('It is remembered.');
  const projects = join(app.folder, '.claude/projects');
  const resumeId = await until('the transcript', async () => {
    for (const file of await readdir(projects, { recursive: true }))
      if (file.endsWith('.jsonl') && (await readFile(join(projects, file), 'utf8')).includes('It is remembered.'))
        return basename(file, '.jsonl');
  });

  await startAnew();
  await act('openTab', { kind: 'task', title: 'Task', params: { taskId: 4 } });
  await act('setResumeTarget', { uuid: 'u1', resumeId, toolId: 'claude', cwd: shop().folder, title: 'Memory', fork: false });
  await shows('It is remembered.');
  await type('not sent');
  await shows('not sent');
  await page.getByRole('tab', { name: 'Home' }).click();
  await page.getByRole('region', { name: 'Live changes' }).waitFor();
  await page.getByRole('tab').last().click();
  await shows('not sent');
  await button('Stop and close').click();
  await page.getByRole('heading', { name: '#4 Fix login' }).waitFor();
});
