/*
 * Writes screens into a headless terminal and checks what is read back from its buffer. One test
 * looks for an open question, the other for signs that a pasted text has arrived.
 */
import headless from '@xterm/headless';
import type { Terminal } from '@xterm/xterm';
import { expect, test } from 'vitest';
import { hasOpenQuestion, pasteText } from './agent-screen.js';

/** Writes `reply` after each paste, as a program does. */
async function showing(screen: string, reply = ''): Promise<Terminal> {
  const terminal = new headless.Terminal({ cols: 60, rows: 12, allowProposedApi: true });
  // This stands in for the terminal's own paste, so the reply sets off the parsing that pasteText
  // listens for.
  const paste = () => terminal.write(reply);
  // Waits until the screen and its modes are parsed, as they are read right afterwards.
  await new Promise<void>(written => terminal.write(screen.replaceAll('\n', '\r\n'), written));
  return Object.assign(terminal, { paste }) as unknown as Terminal;
}

test.each([
  ['Claude Code asks', '❯ run it\n● Let me run it.\n Do you want to proceed?\n ❯ 1. Yes\n   2. No\n tab to amend', true],
  ['Codex asks', '› run it\n  Allow the tool?\n  › 1. Allow\n    2. Cancel\n  enter to submit', true],
  ['Gemini CLI asks', ' > run it\n✦ Well.\n│ Which one?\n│ ▲\n│   1.  red\n│ ● 2.  green\n╰──╯', true],
  [
    'a message that began with a number was answered',
    '❯ 1. Build it\n  2. Test it\n● Done.\n───\n❯ \n───\n  ? for shortcuts',
    false,
  ],
  ['a message is half written', '───\n› Then build\n───\n  ← for agents', false],
])('whether an agent waits for an answer: %s', async (_, screen, isAsking) => {
  expect(hasOpenQuestion(await showing(screen))).toBe(isAsking);
});

test('a text counts as accepted only when the program shows it', async () => {
  const text = 'Hand this task off now with create_handoff: task_id "4", and say what you did.';
  const takesPastes = '\x1b[?2004h';
  // The first 24 letters, "Handthistaskoffnowwithcr", run across the frame and the row break.
  const framed = '│ > Hand this task off now with │\r\n│   create_handoff: task_id "4",  │';
  expect(await pasteText(await showing(takesPastes, framed), text)).toBe(true);
  // The text's beginning is already on the screen and counts as 1, so only the note raises the
  // count to 2.
  expect(
    await pasteText(await showing(`${takesPastes}Hand this task off now with create_handoff\n`, '[Pasted ~1 lines]'), text),
  ).toBe(true);
  // Without the paste mode the answer is false at once, and nothing is pasted.
  expect(await pasteText(await showing('', framed), text)).toBe(false);
});
