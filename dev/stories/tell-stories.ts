// Random stories about a list that several people change, in which answers come late, are refused or get lost. A test says what can
// happen and what always has to be true. Where that breaks, it fails with the fewest steps that still break it.
//
//   QV_TEST_STORIES=2000 npm run test:unit -- use-board     tells more of them, for a longer search
//   QV_TEST_SEED=17 npm run test:unit -- use-board          tells only the one with this number
import { act } from '@testing-library/react';
import { vi } from 'vitest';
import type { ApiRequest, ApiResult } from '../../src/contract/data.js';
import { fakeQv } from '../fake-qv.js';
import type { Tab } from './open-tab.js';
import { chooseBy, randomOf, type Choose } from './random.js';
import { startServers, type Servers } from './servers.js';

/** Says what has happened, or returns nothing if it is impossible at the moment. */
type Step = (choose: Choose) => string | undefined;

/** What has to be true of each drawing of the page and the one before it, by the sentence that says so. */
export type Always<View> = Record<string, (now: View, before: View) => boolean>;

/** `View` is what a test wants to know of the page after each drawing. */
export interface Story<View> {
  tab: Tab;
  /** What the user can do with the list. */
  byUser: readonly Step[];
  /** What can happen on the servers meanwhile. */
  byOthers: readonly Step[];
  look: () => View;
  always: Always<View>;
  /** What has to be true when nothing has happened for a while, and the user has come back to the window. */
  atTheEnd: Record<string, () => boolean>;
}
type Begin<View> = (servers: Servers) => Story<View>;

/** The moments of a story's steps, in milliseconds, each with the seed of all that is random in it. */
type Plan = readonly { at: number; seed: number }[];

const STEPS = 16;
const LONGEST_PAUSE_MS = 4000;
const QUIET_MS = 30_000;
const { QV_TEST_STORIES: stories = '60', QV_TEST_SEED: onlySeed } = process.env;

function planOf(seed: number): Plan {
  const random = randomOf(seed);
  let at = 0;
  return Array.from({ length: STEPS }, () => {
    // People do several things within a second, and then look at what they have done.
    at += Math.round(random() ** 3 * LONGEST_PAUSE_MS) + 1;
    return { at, seed: Math.floor(random() * 2 ** 32) };
  });
}

function fateOf(method: string, luck: number) {
  if (luck < 0.06) return 'is refused';
  // The server makes the change, but the page does not hear of it.
  if (luck < 0.1 && method !== 'GET') return 'gets lost';
  return 'is answered';
}

/** Returns the whole story if something was not true in it. */
async function tellStory<View>(begin: Begin<View>, seed: number, plan: Plan): Promise<string | undefined> {
  const startedAt = Date.now();
  const now = () => Date.now() - startedAt;
  const stepsEnd = plan.at(-1)?.at ?? 0;
  const lines: string[] = [];
  const lineOf = (text: string) => `${(now() / 1000).toFixed(3).padStart(7)} s  ${text}`;

  /** No two things happen in the same millisecond, as their order would hang on details of this test. */
  const taken = new Set(plan.map(({ at }) => at));
  function pause(ms: number): Promise<void> {
    let at = Math.round(now() + ms);
    while (taken.has(at)) at++;
    taken.add(at);
    return new Promise(resolve => setTimeout(resolve, at - now()));
  }

  const servers = startServers();
  async function answer(request: ApiRequest): Promise<ApiResult> {
    const { method = 'GET', path, source } = request;
    // The same request at the same time has the same fate, so that a step can be left out without changing the others.
    const random = randomOf(seed, now(), path.length);
    const seconds = 0.3 + random() ** 2 * 3.7;
    const onTheWay = seconds * random() * 1000;
    const fate = now() > stepsEnd ? 'is answered' : fateOf(method, random());
    lines.push(lineOf(`    ${method} ${path} ${fate} after ${seconds.toFixed(1)} s.`));
    await pause(onTheWay);
    const result = fate === 'is refused' ? { ok: false, status: 500, error: 'Asleep.' } : await servers[source].ask(request);
    await pause(seconds * 1000 - onTheWay);
    return fate === 'gets lost' ? { ok: false, status: 0, error: 'The answer was lost.' } : result;
  }
  fakeQv({ 'api:request': answer });

  const { tab, byUser, byOthers, look, always, atTheEnd } = begin(servers);
  function leave(choose: Choose): string {
    const seconds = choose([0.2, 2, 12])!;
    tab.show(false);
    void pause(seconds * 1000).then(() => tab.show(true));
    return `The user looks at another tab for ${seconds} s.`;
  }
  function takeStep(seed: number): void {
    const random = randomOf(seed);
    const choose = chooseBy(random);
    const step = choose([...byUser, leave, ...byOthers])!;
    if (!tab.isShown() && !byOthers.includes(step)) return;
    const sent = lines.length;
    const done = step(choose);
    if (done) lines.splice(sent, 0, lineOf(done)); // before the requests that it has sent
  }
  for (const { at, seed } of plan) setTimeout(takeStep, at, seed);

  /** The story up to the first thing that was not true. */
  let failure: string | undefined;
  function check<Views extends View[]>(sentences: Record<string, (...views: Views) => boolean>, ...views: Views): void {
    const broken = Object.keys(sentences).find(sentence => !sentences[sentence]!(...views));
    if (broken) failure ??= [...lines, lineOf(`It is no longer true that ${broken}.`)].join('\n');
  }
  /** Draws the page after each timer, as a browser does. */
  async function draw(ms: number, drawn?: () => void): Promise<void> {
    const end = Date.now() + ms;
    setTimeout(() => {}, ms); // without any timer, the time would stand still
    while (Date.now() < end) {
      await act(async () => void vi.advanceTimersToNextTimer());
      drawn?.();
    }
  }
  let before = look();
  await draw(stepsEnd + QUIET_MS, () => {
    const view = look();
    check(always, view, before);
    before = view;
  });
  act(() => void window.dispatchEvent(new Event('focus')));
  await draw(QUIET_MS);
  check(atTheEnd);
  tab.close();
  await draw(QUIET_MS); // nothing of this story may reach the next one
  return failure;
}

/** Leaves out steps, half of them at once at first, as long as the rest still fails. */
async function shorten(plan: Plan, fails: (plan: Plan) => Promise<boolean>): Promise<Plan> {
  let kept = plan;
  for (let size = plan.length / 2; size >= 1; size /= 2) {
    for (let from = kept.length - size; from >= 0; from -= size) {
      const fewer = kept.toSpliced(from, size);
      if (await fails(fewer)) kept = fewer;
    }
  }
  return kept;
}

/** `begin` opens a tab on fresh servers. */
export async function tellStories<View>(begin: Begin<View>): Promise<void> {
  vi.useFakeTimers({ toFake: ['setTimeout', 'clearTimeout', 'setInterval', 'clearInterval', 'Date', 'performance'] });
  const seeds = onlySeed ? [Number(onlySeed)] : Array.from({ length: Number(stories) }, (_, index) => index + 1);
  for (const seed of seeds) {
    const plan = planOf(seed);
    if (!(await tellStory(begin, seed, plan))) continue;
    const shortest = await shorten(plan, async fewer => Boolean(await tellStory(begin, seed, fewer)));
    throw new Error(`Story ${seed}:\n${await tellStory(begin, seed, shortest)}`);
  }
}
