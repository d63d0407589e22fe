import { existsSync, mkdirSync, readdirSync, utimesSync, writeFileSync } from 'node:fs';
import { join } from 'node:path';
import { expect, test } from 'vitest';
import { newFolder } from '../../dev/test-folder.js';
import { removeLeftFolders, withTemporaryFolder } from './temporary-folder.js';

test('a folder is removed after its use, and those of a killed app at the next start', async () => {
  const parent = newFolder();
  const failed = withTemporaryFolder(parent, 'recording', async folder => {
    writeFileSync(join(folder, 'speech.wav'), 'private');
    throw new Error(String(existsSync(folder)));
  });
  await expect(failed).rejects.toThrow('true');
  expect(readdirSync(parent)).toEqual([]);

  for (const name of ['qv-voice-old', 'qv-checkpoint-old', 'qv-voice-new', 'of-others']) {
    mkdirSync(join(parent, name));
    if (!name.endsWith('new')) utimesSync(join(parent, name), 1, 1);
  }
  removeLeftFolders(parent, Date.now());
  expect(readdirSync(parent)).toEqual(['of-others', 'qv-voice-new']);
});
