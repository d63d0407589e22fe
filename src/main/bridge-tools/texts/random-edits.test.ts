// Agents edit pages at random, and nothing else in these may change.
//
//   QV_TEST_STORIES=5000 npm run test:unit -- random-edits     makes more edits, and lists all that fail by kind
//   QV_TEST_SEED=17 npm run test:unit -- random-edits          makes only those with this number
import { expect, test } from 'vitest';
import { editAtRandom } from '../../../../dev/edits/edit-at-random.js';
import { EDITOR_PAGES, FOLDED_PAGES, SHIFT_PLAN } from '../../../../dev/edits/editor-pages.js';
import { findDamage } from '../../../../dev/edits/find-damage.js';
import { readLines, withFewBlanks } from '../../../../dev/edits/lines.js';
import { DESKTOP_BOOKS } from '../../../../dev/server/data/sample-pages-desktop.js';
import { V4_BOOKS } from '../../../../dev/server/data/sample-pages-v4.js';
import { SAMPLE_TASKS } from '../../../../dev/server/data/sample-tasks.js';
import { chooseBy, randomOf } from '../../../../dev/stories/random.js';
import { htmlToMarkdown } from './page-markdown.js';
import { rewritePage } from './rewrite-page.js';
import { writtenHtml } from './written-html.js';

type Page = readonly [title: string, html: string];

const { QV_TEST_STORIES: stories, QV_TEST_SEED: onlySeed } = process.env;
const pages = [...DESKTOP_BOOKS, ...V4_BOOKS].flatMap(book => book.pages);
const tasks = [SAMPLE_TASKS.desktop, SAMPLE_TASKS.v4].flatMap(of => [...of[11], ...of[12]]);
/**
 * Pages and tasks without a text are left out.
 */
const samples = [...pages, ...tasks].flatMap(({ title, text }) => (text ? [[title, text] as const] : []));
const editorPages = Object.entries(EDITOR_PAGES);
const foldedPages = Object.entries(FOLDED_PAGES);

/** Makes some of the three changes of an edit. Returns what is wrong afterwards. */
function edit(pages: readonly Page[], seed: number, changes: number[]) {
  // The seed alone chooses the page, so a run with fewer changes still edits the same one.
  const [title, stored] = chooseBy(randomOf(seed))(pages)!;
  const readAs = htmlToMarkdown(stored);
  const written = readLines(readAs);
  // Each change draws from its own number as well as the seed, so leaving one out does not shift
  // the draws of the others. The text is built from `written` afterwards, while `made` only tells
  // the story.
  const made = changes.flatMap(nth => editAtRandom(written, chooseBy(randomOf(seed, nth))) ?? []);
  const text = seed % 2 ? withFewBlanks(written) : written.map(({ text }) => text).join('\n');
  const result = rewritePage(stored, writtenHtml(text));
  const damage = findDamage({ stored, readAs, written, result, read: htmlToMarkdown(result) });
  return damage && { kind: damage.split(':')[0]!, story: [`Edit ${seed} of "${title}"`, ...made, `> ${damage}`].join('\n') };
}

/** Leaves out changes as long as the rest still fails. */
function shortestFailure(pages: readonly Page[], seed: number) {
  // Between one and three changes: seed 3 makes only the first, seed 17 all three.
  let changes = [1, 2, 3].slice(0, 1 + (seed % 3));
  // The loop runs over the first array even when `changes` is replaced, so each change is tried
  // once. If 1 is not needed, 2 is left out of [2, 3] next. The list can become empty, which means
  // that writing the page again does damage without an edit.
  for (const nth of changes) {
    const fewer = changes.filter(change => change !== nth);
    if (edit(pages, seed, fewer)) changes = fewer;
  }
  return edit(pages, seed, changes);
}

test.each([...samples, ...editorPages, ...foldedPages])(
  '"%s" is read line by line, and stays as it is when it is written again',
  (_, stored) => {
    const text = htmlToMarkdown(stored);
    const result = rewritePage(stored, writtenHtml(text));
    // The unchanged text must give back the stored HTML character by character, not just a page
    // that reads the same.
    expect(result).toBe(stored);
    expect(findDamage({ stored, readAs: text, written: readLines(text), result, read: text })).toBeUndefined();
  },
);

// The last value is the share of edits that may fail. With the usual 250 edits, 0.002 allows none,
// as one is already 0.004, and 0.01 allows two.
test.each([
  ['the sample pages', samples, 0.002],
  ['pages of the usual editors', editorPages, 0.01],
  ['a table whose cells span rows', [['Shifts', SHIFT_PLAN]] as const, 0.002],
  ['pages full of tabs and collapsed sections', foldedPages, 0.002],
])('an agent changes in %s only what it has edited', (_, pages, most) => {
  // With a single seed, one failure is a share of 1, so it exceeds every limit.
  const seeds = onlySeed ? [Number(onlySeed)] : Array.from({ length: Number(stories ?? 250) }, (_, index) => index + 1);
  const failures = seeds.flatMap(seed => shortestFailure(pages, seed) || []);
  // Failures are grouped by the part of the damage before its first colon, and the report tells
  // only the first story of each group.
  const kinds = [...new Set(failures.map(({ kind }) => kind))].map(kind => failures.filter(failure => failure.kind === kind));
  const report = kinds.map(([first, ...others]) => `${1 + others.length} like this:\n${first!.story}`);
  const summary = [`${failures.length} of ${seeds.length} edits have done damage.`, ...report].join('\n\n');
  if (stories) console.log(summary);
  expect(failures.length / seeds.length, summary).toBeLessThanOrEqual(most);
});
