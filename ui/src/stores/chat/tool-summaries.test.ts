import { expect, test } from 'vitest';
import type { ChatMessage, ToolPart } from './records.js';
import { groupToolCalls, toolCallLabel, toolCallsSentence } from './tool-summaries.js';
import { transcriptSeed } from './transcript.js';

const call = (name: string, more: Partial<ToolPart> = {}): ToolPart => ({
  kind: 'tool',
  id: name,
  name,
  status: 'done',
  ...more,
});

test.each([
  [call('mcp__quorvel__get_current_user'), 'Read your profile'],
  [call('browser_snapshot'), 'Used browser snapshot'],
  [call('quorvel_create_task', { status: 'running', input: { title: 'Fix login' } }), 'Creating task: Fix login'],
  [call('get_task', { status: 'error', input: { title: '', task_id: 12 } }), 'Read task: 12'],
  [call('get_task', { input: { task_id: '0123456789abcdef0123456789ABCDEF' } }), 'Read task'],
])('a call in words: $1', (part, label) => expect(toolCallLabel(part)).toBe(label));

test.each([
  ['list_tasks_v2 ToolSearch get_task', 'Listed tasks and read a task'],
  ['create_task create_task create_task', 'Created 3 tasks'],
  ['shell shell', 'Ran 2 commands'],
  ['create_epic add_task_comment update_task', 'Created an epic, added a task comment and updated a task'],
])('%s: %s', (names, sentence) => expect(toolCallsSentence(names.split(' ').map(name => call(name)))).toBe(sentence));

test('a failed call is listed by itself and ends a group', () => {
  const calls = [...'....x..'].map(mark => call('get_task', { status: mark === 'x' ? 'error' : 'done' }));
  expect(groupToolCalls(calls).map(({ type }) => type)).toEqual(['group', 'single', 'single', 'single']);
});

test('the transcript of a long chat keeps its newest messages and says that others are missing', () => {
  const messages = [...'abcdefgh'].map((letter): ChatMessage => ({
    id: letter,
    role: 'user',
    at: '',
    parts: [{ kind: 'text', text: letter.repeat(3000) }],
  }));
  expect(transcriptSeed(messages).split('\n\n')).toEqual([
    '[earlier messages omitted]',
    ...[...'defgh'].map(letter => `User: ${letter.repeat(2000)}...`),
  ]);
});
