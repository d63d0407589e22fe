/*
 * Checks the text, words and units that agents read, and how a client turns server answers into
 * results or errors. The text and unit tests call pure functions directly. The later ones build a
 * client around a sender that gives one fixed answer, so they need no server, and put the same
 * answer to `api` and `lab`, or `call` and `lab`, to show where these differ.
 */
import { expect, test } from 'vitest';
import { writtenText } from '../../contract/html-text.js';
import { createClient } from './client.js';
import { hoursToClock, pageOf, priorityCode, priorityName, secondsToHours, statusMasters } from './views.js';

// Runs of whitespace are made one space on both sides, so a row checks words and their order, not
// line breaks. In the second row `&amp;lt;` has to end as `<`, which takes two rounds of decoding.
test.each([
  ['<h2 class="x">T</h2><ul><li>1</li><li>2</li></ul>', 'T 1 2'],
  ['<p>&amp;lt;b&gt; &quot;&#39;&#039;&nbsp;x </p>', `<b> "'' x`],
  ['1 < 2 <b>and</b> 3 < 4', '1 and 3 < 4'],
  ['Return `Map<string, User>` if n < 3 or n > 9\n\n- `&lt;`', 'Return `Map<string, User>` if n < 3 or n > 9\n\n- `&lt;`'],
  ['Log in &amp; out if n &lt; 3: `&amp;`', 'Log in & out if n < 3: `&amp;`'], // entities from an editor that has written no tag
])('%j reads as %j', (html, text) => expect(writtenText(html).replace(/\s+/g, ' ')).toBe(text.replace(/\s+/g, ' ')));

test.each(['<', '<img '])('a long line of nothing but %j ends', piece => {
  // Both pieces divide this length evenly: 4,000,000 times `<`, or 800,000 times the five
  // characters of `<img `. With the full stop that makes length + 1, so nothing may be dropped.
  const length = 4_000_000; // a loop in a loop would take hours
  expect(writtenText(`${piece.repeat(length / piece.length)}.`)).toHaveLength(length + 1);
});

test('words and units', () => {
  expect(statusMasters('open, closed')).toEqual([1, 2, 3]);
  // An empty filter means no filter, while a lone comma is a filter that names no status.
  expect([statusMasters(''), statusMasters(' , ')]).toEqual([undefined, []]);
  // `Number(null)` is 0, hence "high", but `Number(undefined)` is NaN and finds no name.
  expect([null, '1', 2, 7, undefined].map(priorityName)).toEqual(['high', 'medium', 'low', 'none', 'none']);
  expect(priorityCode(' Urgent ')).toBe(0);
  expect(() => priorityCode('Huge')).toThrow('Unknown priority "Huge". Use low, medium, high or urgent.');
  expect([1.5, 0.25, 10, 1.999].map(hoursToClock)).toEqual(['1:30', '0:15', '10:00', '2:00']);
  expect([5400, 100, 'x', null].map(secondsToHours)).toEqual([1.5, 0.03, 0, 0]);
  const all = Array.from({ length: 45 }, (_, i) => i + 1);
  expect(pageOf(all, 3)).toEqual({ items: [41, 42, 43, 44, 45], total: 45, page: 3, limit: 20 });
  expect(pageOf(all, 0, 500)).toMatchObject({ page: 1, limit: 100 });
});

const client = (ok: boolean, status: number, data?: unknown, error?: string) =>
  createClient(async () => ({ ok, status, data, ...(error && { error }) }));
const failed = (error: unknown, action?: string) => ({ success: false, error, action });

// A row holds the message from `api`, the one from `lab`, then the arguments of `client`. The
// second row fails despite status 200, because its body says `success: false`. `constructor` is a
// member of plain objects too, and has to come through as ordinary text.
test.each<[api: string, lab: string, ...answer: Parameters<typeof client>]>([
  ['T', 'T', false, 400, failed('T')],
  ['T', 'T', true, 200, failed('T')],
  ['T', 'Quorvel request failed (400)', false, 400, failed({ message: 'T' })],
  ['Quorvel request failed (500)', 'Quorvel request failed (500)', false, 500, null],
  ['Signed out.', 'Signed out.', false, 401, undefined, 'Signed out.'],
  ['You do not have permission for this in Quorvel (Edit Task).', 'FORBIDDEN', false, 403, failed('FORBIDDEN', 'Edit Task')],
  ['You do not have permission for this in Quorvel.', 'FORBIDDEN', false, 403, failed('FORBIDDEN')],
  ['Defects are turned off for this company.', 'DEFECTS_DISABLED', false, 400, failed('DEFECTS_DISABLED')],
  ['constructor', 'constructor', false, 400, failed('constructor')],
])('an agent reads "%s", or "%s" of a flat endpoint', async (api, lab, ...answer) => {
  const status = answer[1];
  await expect(client(...answer).api({ path: '/' })).rejects.toMatchObject({ message: api, status });
  await expect(client(...answer).lab({ path: '/' })).rejects.toMatchObject({ message: lab, status });
});

test('results are read with and without an envelope', async () => {
  // `lab` may reject where `call` does not, so its error becomes a string and both outcomes fit in
  // one list.
  const answers = async (data: unknown) => [
    await client(true, 200, data).call({ path: '/' }),
    await client(true, 200, data).lab({ path: '/' }).catch(String),
  ];
  expect(await answers({ success: true, data: [1], page: 2 })).toEqual([[1], { success: true, data: [1], page: 2 }]);
  expect(await answers([1])).toEqual([[1], [1]]);
  expect(await answers(null)).toEqual([null, 'Error: Quorvel request failed (200)']);
});
