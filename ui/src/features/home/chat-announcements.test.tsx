// @vitest-environment happy-dom
import { render, screen } from '@testing-library/react';
import { beforeEach, expect, test } from 'vitest';
import type { TurnEvent } from '#contract/chat.js';
import { fakeQv } from '../../../../dev/fake-qv.js';
import { KitProvider } from '../../kit/provider.js';
import { useHomeChat } from '../../stores/chat/home-chat.js';
import { useWorkbench } from '../../stores/workbench.js';
import { useChatAnnouncements } from './chat-announcements.js';

/**
 * A hook needs a component to run in; this one draws nothing, so whatever is read out comes from
 * the announcer of the provider.
 */
function Background(): null {
  useChatAnnouncements();
  return null;
}

/**
 * The announcements so far, oldest first.
 */
const said = () => [...screen.getByRole('log').children].map(({ textContent }) => textContent);
/**
 * Sends events to the first chat, the only one here, one store update per event.
 */
const applyEvents = (...events: TurnEvent[]) =>
  events.forEach(event => useHomeChat.getState().apply({ chatId: useHomeChat.getState().chats[0]!.id, ...event }));
const approval = {
  kind: 'approval',
  tool: 'mcp__quorvel__create_task',
  description: 'Call Bo.',
  target: null,
  detail: '',
} as const;

// The subscription has to be in place before the events. Sending "Hello" creates the chat, which
// has no earlier state to compare with and is not announced.
beforeEach(() => {
  fakeQv({ 'chat:send': () => ({ ok: true }) });
  render(<Background />, { wrapper: KitProvider });
  useHomeChat.getState().send('Hello', null);
});

test("a card and the complete answer are each read out once, as plain words; from another tab, with the thread's name", () => {
  applyEvents({ type: 'prompt', promptId: 'p', ...approval }, { type: 'text', delta: 'Two **tasks**:\n\n' });
  applyEvents({ type: 'prompt-closed', promptId: 'p', outcome: 'allowed' }, { type: 'text', delta: '- `a`\n- b' });
  // The text pieces and the closing of the card add nothing while the reply is unfinished.
  expect(said()).toEqual(['Allow create task? Call Bo.']);
  applyEvents({ type: 'done', ok: true, error: null });
  // The empty string at the end comes from white space after the last word.
  expect(said()[1]!.split(/\s+/)).toEqual(['Two', 'tasks:', 'a', 'b', '']);

  // Another tab in front puts the chat out of sight.
  useWorkbench.getState().openTab({ kind: 'board' });
  useHomeChat.getState().send('Again', null);
  applyEvents(
    { type: 'prompt', promptId: 'q', ...approval },
    { type: 'text', delta: 'Done.' },
    { type: 'done', ok: false, error: 'No.' },
  );
  // The error is read in place of "Done.", and the title "Hello" is put before both lines.
  expect(said().slice(2)).toEqual(['Hello: Allow create task? Call Bo.', 'Hello: No.']);
});
