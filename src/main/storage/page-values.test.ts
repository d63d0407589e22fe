import { appendFileSync, copyFileSync, readdirSync, readFileSync, statSync, writeFileSync } from 'node:fs';
import { join } from 'node:path';
import { setImmediate } from 'node:timers/promises';
import { expect, test } from 'vitest';
import { newFolder } from '../../../dev/test-folder.js';
import { changeOf } from '../../contract/value-changes.js';
import { createFileSaver } from '../../system/file-saver.js';
import { openPageValues } from './page-values.js';

const newFile = () => join(newFolder(), 'values');

/** The next run of the app. `stored` is what its page gets. */
function open(file: string) {
  const misfits: string[] = [];
  const values = openPageValues(file, createFileSaver(), () => void misfits.push('misfit'));
  const stored = () => JSON.parse([...values.script()].join('').replace('qvStored = ', '')) as Record<string, unknown>;
  return { ...values, stored, misfits };
}

test('every change is there at the next start, and a line that a kill has cut off harms none', () => {
  const file = newFile();
  expect(open(file).stored()).toEqual({});
  open(file).save({ tabs: '1', server: 'a', chats: ['one', 'two'] });
  appendFileSync(file, '{"tabs":"cut o');
  expect(open(file).stored()).toEqual({ tabs: '1', server: 'a', chats: ['one', 'two'] });
  open(file).save({ tabs: '2 🙂', server: null, chats: changeOf(['one', 'two'], ['two', 'three']) });
  expect(open(file).stored()).toEqual({ tabs: '2 🙂', chats: ['two', 'three'] });
});

test('a change of another value than the one that is there changes nothing, and is told', () => {
  const values = open(newFile());
  const [old, other] = ['a'.repeat(2000), 'b'.repeat(3000)];
  values.save({ chats: old, tabs: '1' });
  values.save({ chats: changeOf(other, `${other}!`), tabs: '2' });
  expect([values.stored(), values.misfits]).toEqual([{ chats: old, tabs: '1' }, ['misfit']]);
  expect(values.replace({ chats: other })).toBe(true);
  expect(values.stored()).toEqual({ chats: other });
});

test('a file that cannot be read is put aside, and what was read of it is used', () => {
  const file = newFile();
  const text = '{"tabs":"1"}\n{"tabs":\0\0\0}\n{"tabs":"3"}\n';
  writeFileSync(file, text);
  expect(open(file).stored()).toEqual({ tabs: '1' });
  const [aside = ''] = readdirSync(join(file, '..')).filter(name => name.includes('unreadable'));
  expect(readFileSync(join(file, '..', aside), 'utf8')).toBe(text);
  expect(open(file).stored()).toEqual({ tabs: '1' });
});

test('the file stays small, and holds every change at each moment while it is written anew', async () => {
  const file = newFile();
  const values = open(file);
  let chats = ['a', 'b', 'c'].map(name => name.repeat(10_000));
  values.save({ chats });
  let written = 0;
  for (let i = 0; i < 80; i++) {
    const added = String(i).padStart(2).repeat(5000);
    const next = [chats[1]! + added, chats[0]!, chats[2]!];
    values.save({ chats: changeOf(chats, next), count: String(i) });
    chats = next.map(chat => chat.slice(-10_000));
    values.save({ chats });
    written += added.length + 30_000;
    copyFileSync(file, `${file}.killed`);
    expect(open(`${file}.killed`).stored()).toEqual({ chats, count: String(i) });
    await setImmediate();
  }
  const sizeAfterChange = () => {
    values.save({ count: 'last' });
    return statSync(file).size;
  };
  await expect.poll(sizeAfterChange).toBeLessThan(written / 4);
  expect(open(file).stored()).toEqual({ chats, count: 'last' });
});
