// Terminal tabs of the signed-in app, as a user sees and uses them.
import type { Locator } from 'playwright-core';
import { expect } from 'vitest';
import { app, page, press, startAnew } from './signed-in.js';

/** An agent tool takes a minute to start on a busy machine. */
const PATIENCE = { timeout: 150_000 };

/** The panes in sight, from left to right and top to bottom. */
export const panes = () => page.locator('.xterm:visible');

/** The rows of a pane, without the blanks at their ends. */
export const screenOf = async (pane: Locator = panes().first()): Promise<string> =>
  (await pane.locator('.xterm-rows > div').allTextContents())
    .map(row => row.replaceAll('\u00a0', ' ').trimEnd())
    .join('\n')
    .trimEnd();

export const shows = (text: string | RegExp, pane?: Locator): Promise<void> =>
  expect.poll(() => screenOf(pane), PATIENCE).toMatch(text);

/** Real key presses. */
export const type = (text: string) => app.xdotool('type', '--delay', 2, '--', text);

export async function enter(command: string): Promise<void> {
  await type(command);
  await press('Return');
}

/** Ends Claude Code, which must have the focus. */
export async function exitClaude(): Promise<void> {
  await type('/exit');
  await shows('/exit');
  await press('Return');
  await shows('process exited');
}

const QUESTION = /Do you want to|Allow the quorvel|Would you like to run/;

/** Says yes, as the user would, to whatever the agent in sight asks, until `isDone`. */
export async function approveUntil(isDone: () => boolean | Promise<boolean>): Promise<void> {
  const look = async () => {
    if (await isDone()) return 'done';
    const screen = await screenOf();
    if (QUESTION.test(screen)) {
      await panes().first().locator('textarea').focus();
      await press('Return');
    }
    return screen;
  };
  await expect.poll(look, { ...PATIENCE, interval: 500 }).toBe('done');
}

/** The workbench with Home and, in front of it, one restored terminal tab. */
export function startWithTerminal(params: object = {}, state: object = {}): Promise<void> {
  const tabs = [
    { id: 'home', kind: 'home', title: 'Home' },
    { id: 'terminal-1', kind: 'terminal', title: 'Terminal', params },
  ];
  return startAnew({ 'qv.workbench': JSON.stringify({ state: { tabs, activeTabId: 'terminal-1', ...state }, version: 0 }) });
}
