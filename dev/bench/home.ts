// The Home chat with a full history, while a scripted agent tool streams replies through the whole app.
import { mkdtemp, rm } from 'node:fs/promises';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import type { Page } from 'playwright-core';
import type { Qv } from '../../src/contract/channels.js';
import { scriptedTool, type ScriptedTool, type ToolStep } from '../agents/scripted-tool.js';
import { startStandIn } from '../server/stand-in.js';
import { timeOfKey } from './keys.js';
import { quantile, type BenchRow } from './row.js';
import { withSignedInPage } from './signed-in-page.js';
import { reloadWith, storedChats } from '../stored-values.js';

const CHATS = 50;
const MESSAGES = 200;
const STREAMS = 8;
/**
 * At 25 ms a piece, a stream lasts at least 15 seconds. That has to cover starting the other
 * streams and the 40 measured keys.
 */
const PIECES_PER_STREAM = 600;
const LONG_REPLY_CHARS = 50_000;
const PIECE_CHARS = 100;
const PIECE_PAUSE_MS = 25;
const COMPOSER = '[data-chat-composer]';

/**
 * The closing blank line keeps repeated copies apart as separate blocks. Once drawn, the text
 * begins with "Two tasks", which `timeOpening` looks for.
 */
const MARKDOWN = `Two **tasks** are late, and \`ALP-4\` is blocked.

- Mend the login
- Check the totals

| Task | Due |
| --- | --- |
| ALP-4 | Friday |

\`\`\`ts
const late = tasks.filter(isLate);
\`\`\`

`;

/**
 * Chat 0 is the newest, and each one after it is a minute older. Odd messages are the assistant's,
 * so the last one, number 199, is a reply, as the selector in `timeOpening` needs.
 */
export const history = Array.from({ length: CHATS }, (_, chat) => {
  const at = new Date(Date.now() - chat * 60_000).toISOString();
  const messages = Array.from({ length: MESSAGES }, (_, index) => ({
    id: `${chat}-${index}`,
    role: index % 2 ? 'assistant' : 'user',
    parts: [{ kind: 'text', text: index % 2 ? MARKDOWN : `What is late in week ${index}?` }],
    at,
  }));
  return { id: `chat-${chat}`, title: `Thread ${chat}`, cli: 'claude', updatedAt: at, messages };
});

/** Claude Code's records for a reply of these pieces. */
const streamOf = (pieces: string[]): ToolStep[] => [
  ...pieces.flatMap(text => [
    { print: { type: 'stream_event', event: { type: 'content_block_delta', delta: { type: 'text_delta', text } } } },
    { pause: PIECE_PAUSE_MS },
  ]),
  { print: { type: 'result', subtype: 'success' } },
];

async function startChat(page: Page, text: string): Promise<void> {
  await page.getByRole('button', { name: 'New thread' }).first().click();
  await page.locator(COMPOSER).fill(text);
  await page.keyboard.press('Enter');
}

/** From the start of the whole page to its threads (bare: with one empty chat), and from choosing one to its messages. */
async function timeOpening(page: Page): Promise<BenchRow[]> {
  // The script runs again in each document loaded from now on. It looks for a thread once per
  // frame and sets the mark a frame later, when the list has been drawn.
  await page.addInitScript(() => {
    const look = () =>
      requestAnimationFrame(document.querySelector('[aria-label="Threads"] li') ? () => performance.mark('threads') : look);
    look();
  });
  async function load(chats: typeof history): Promise<number> {
    await reloadWith(page, storedChats(chats));
    // The mark's time counts from the start of the page's navigation, so a delay of the test in
    // noticing it changes nothing. Until the mark exists the value is undefined, and the wait goes
    // on.
    const shown = await page.waitForFunction(() => performance.getEntriesByName('threads')[0]?.startTime);
    await page.getByRole('region', { name: 'Overdue' }).waitFor();
    return (await shown.jsonValue())!;
  }
  const [bare, home, chat]: [number[], number[], number[]] = [[], [], []];
  for (let i = 0; i < 5; i++) {
    bare.push(await load([{ ...history[0]!, messages: [] }]));
    home.push(await load(history));
    // Without `exact`, "Thread 1" would also match "Thread 10". The button gets the focus so that
    // the Enter below presses it.
    await page.getByRole('button', { name: `Thread ${i}`, exact: true }).focus();
    chat.push(await timeOfKey(page, 'Enter', '[data-message-role="assistant"]:last-child', 'Two tasks'));
  }
  return [
    {
      name: `Home with ${CHATS} chats of ${MESSAGES} messages`,
      unit: 'ms',
      app: quantile(home),
      bare: quantile(bare),
      limit: { mostTimes: 2 },
    },
    { name: 'Opening one of these chats', unit: 'ms', app: quantile(chat), limit: { most: 300 } },
  ];
}

async function timeManyStreams(page: Page, tool: ScriptedTool): Promise<BenchRow[]> {
  // Each piece names its stream and its place, as in `3:17`, so a lost, swapped or misplaced piece
  // changes the joined text. Every 40th piece, such as `3:39`, ends with a blank line and so
  // closes a paragraph.
  const replies = Array.from({ length: STREAMS }, (_, stream) =>
    Array.from({ length: PIECES_PER_STREAM }, (_, piece) => `${stream}:${piece}${piece % 40 === 39 ? '\n\n' : ' '}`),
  );
  for (const [stream, pieces] of replies.entries()) {
    tool.play(...streamOf(pieces));
    await startChat(page, `Stream ${stream}`);
    await page.locator('[data-streaming]').waitFor();
  }
  const keys: number[] = [];
  // After press number i the composer holds i letters. The text waited for grows along, so the
  // drawing of an earlier letter cannot satisfy it.
  for (let i = 1; i <= 40; i++) keys.push(await timeOfKey(page, 'a', COMPOSER, 'a'.repeat(i)));
  const answering = page.getByRole('img', { name: 'Answering' });
  // Counted after the last key: with fewer than eight chats still answering, some keys may have
  // been measured under a lighter load.
  if ((await answering.count()) < STREAMS) throw new Error('A reply ended before the keys were measured.');
  // The locator is looked up anew, so `first()` counts as detached when no such image is left,
  // that is, when the last reply has ended.
  await answering.first().waitFor({ state: 'detached', timeout: 120_000 });

  const stored = await page.evaluate(() => Object.values(qvStored));
  // The reply is sought in its JSON form, with line breaks escaped. The quotes that `stringify`
  // adds make it match a complete string, not a part of a longer one.
  const whole = replies.filter(pieces => stored.some(value => value.includes(JSON.stringify(pieces.join(''))))).length;
  return [
    { name: `Of ${STREAMS} replies at once, whole and in order`, unit: 'chats', app: whole, limit: { least: STREAMS } },
    { name: 'A key in the composer meanwhile', unit: 'ms', app: quantile(keys), limit: { most: 50 } },
  ];
}

/** How long the page's thread is busy while a tenth of the reply arrives, and whether the reader sees it grow meanwhile. */
async function timeLongReply(page: Page, tool: ScriptedTool): Promise<BenchRow[]> {
  const text = MARKDOWN.repeat(Math.ceil(LONG_REPLY_CHARS / MARKDOWN.length));
  // Gives 500 pieces of 100 characters, and leaves out what the repeats add beyond 50,000.
  const pieces = Array.from({ length: LONG_REPLY_CHARS / PIECE_CHARS }, (_, i) =>
    text.slice(i * PIECE_CHARS, (i + 1) * PIECE_CHARS),
  );
  // The pauses keep the start of the chat and the colouring at its end out of the two tenths.
  tool.play({ pause: 1000 }, ...streamOf(pieces).toSpliced(-1, 0, { pause: 1000 }));
  const devtools = await page.context().newCDPSession(page);
  // Thread ticks count the time in which the thread works, not the time it waits between pieces.
  await devtools.send('Performance.enable', { timeDomain: 'threadTicks' });

  // Reads the page's counters once that many characters have arrived. It counts from its own
  // start, so it has to be called before the reply begins.
  async function stateAfter(chars: number) {
    await page.evaluate(wanted => {
      let arrived = 0;
      return new Promise<void>(resolve => {
        (window as unknown as { qv: Qv }).qv.chat.onEvent(event => {
          if (event.type === 'text') arrived += event.delta.length;
          if (arrived >= wanted) resolve();
        });
      });
    }, chars);
    const { metrics } = await devtools.send('Performance.getMetrics');
    const valueOf = (metric: string) => metrics.find(({ name }) => name === metric)!.value;
    // `TaskDuration` is in seconds, the rows are in milliseconds.
    return { busy: valueOf('TaskDuration') * 1000, drawn: valueOf('LayoutCount') };
  }

  // With pieces of 100 characters, the four points fall at 100, 5100, 45,000 and 50,000, so both
  // differences cover 50 pieces.
  const tenth = LONG_REPLY_CHARS / 10;
  const states = [
    stateAfter(1),
    stateAfter(tenth + 1),
    stateAfter(LONG_REPLY_CHARS - tenth),
    stateAfter(LONG_REPLY_CHARS),
  ] as const;
  // The four listeners have been requested by now; started after the chat, they could miss its
  // first pieces and wait for a total that never comes.
  await startChat(page, 'Write at length');
  const [start, first, beforeLast, end] = await Promise.all(states);
  const [busy, bare] = [end.busy - beforeLast.busy, first.busy - start.busy];
  return [
    { name: 'Last tenth of 50,000 characters (bare: the first)', unit: 'ms', app: busy, bare, limit: { mostTimes: 2 } },
    {
      name: 'How often that tenth is drawn as it arrives',
      unit: 'times',
      app: end.drawn - beforeLast.drawn,
      limit: { least: 10 },
    },
  ];
}

export async function benchHome(): Promise<BenchRow[]> {
  const home = await mkdtemp(join(tmpdir(), 'quorvel-bench-'));
  const server = await startStandIn({ kind: 'desktop', sample: true });
  const tool = scriptedTool(home, 'claude');
  // The order matters: `timeOpening` ends with the full history loaded, and the replies then
  // stream into a page that holds it.
  const measure = async (page: Page) => [
    ...(await timeOpening(page)),
    ...(await timeManyStreams(page, tool)),
    ...(await timeLongReply(page, tool)),
  ];
  try {
    return await withSignedInPage(server, measure, { HOME: home });
  } finally {
    await rm(home, { recursive: true, force: true });
  }
}
