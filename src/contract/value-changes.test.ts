import { expect, test } from 'vitest';
import { changedValue, changeOf, type StoredValue } from './value-changes.js';

const text = (name: string, length = 5000) => Array.from({ length: length / 10 }, (_, i) => `${name} ${i};`).join('');
const [a, b, c] = [text('a'), text('b'), text('c')];
const grown = `${b.slice(0, 300)}12:01${b.slice(305)} and more 🙂`;

test.each<[name: string, old: StoredValue, value: StoredValue, maxChars: number]>([
  ['two changes within a text', b, grown, 300],
  ['a text that shrinks', a + b + c, a + c, 100],
  ['a chat that goes on comes first', [a, b, c], [grown, a, c], 300],
  ['a new chat displaces the last', [a, b, c], ['new', a, b], 100],
  ['nothing is left', [a, b], [], 100],
  ['a pair of surrogates that changes by half', `${a}🙂`, `${a}🙃`, 200],
  ['texts without anything in common', a, text('other', 9000), 20_000],
  ['repeated text', 'ab'.repeat(2000), `x${'ba'.repeat(3000)}`, 6500],
])('%s', (_, old, value, maxChars) => {
  const sent = JSON.stringify(changeOf(old, value));
  expect(changedValue(old, JSON.parse(sent))).toEqual(value);
  expect(sent.length).toBeLessThan(maxChars);
});

test('an edit is never applied to another value than the one it was made from', () => {
  const inText = changeOf(b, grown)!;
  const inList = changeOf([a, b], [a, grown])!;
  for (const other of [undefined, a + b, [b]]) expect(changedValue(other, inText)).toBeUndefined();
  for (const other of [undefined, b, [b], [a, b, c]]) expect(changedValue(other, inList)).toBeUndefined();
});
