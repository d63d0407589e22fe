/*
 * Runs the Windows icon lookup from end to end on folders of empty files, with a fake `run` in
 * place of PowerShell. Its first answer gives the package folders and its second the pictures, so
 * the test covers both the scripts that are built and the parsing of their output.
 */
import { expect, test } from 'vitest';
import { newFolder, writeFiles } from '../../../dev/test-folder.js';
import { createToolIcons } from './tool-icons.js';

test('on Windows, one run draws the largest logos and the icons of executables', async () => {
  const logo = (size: number, variant: string) => `Assets/Square44x44Logo.targetsize-${size}_altform-${variant}.png`;
  const claude = writeFiles(newFolder(), {
    [logo(256, 'lightunplated')]: '',
    [logo(48, 'lightunplated')]: '',
    [logo(48, 'unplated')]: '',
  });
  const codex = writeFiles(newFolder(), { 'assets/Square44x44Logo.scale-200.png': '' });
  const local = writeFiles(`${newFolder()}/kim's`, { 'Solo/Solo.exe': '' });
  const printed = [
    `Claude|${claude}\r\nOpenAI.Codex|${codex}\r\n`,
    'claude|AA\nclaude@dark|BB\ncodex|CC\ncodex@dark|CC\nsolo|\n',
  ];
  const scripts: string[] = [];
  const toolIcons = createToolIcons({
    env: { LOCALAPPDATA: local },
    platform: 'win32',
    // `push` returns the new length, so the first call gets `printed[0]` and the second
    // `printed[1]`.
    run: async (_, args) => ({ stdout: printed[scripts.push(args.at(-1)!) - 1]! }),
  });

  const png = 'data:image/png;base64,';
  expect(await toolIcons()).toEqual({ claude: `${png}AA`, 'claude@dark': `${png}BB`, codex: `${png}CC` });
  await toolIcons();
  // Still two after the second call of `toolIcons`, which must reuse the first result.
  expect(scripts).toHaveLength(2);
  for (const path of ["kim''s/Solo/Solo.exe", logo(256, 'lightunplated'), logo(48, 'unplated'), 'scale-200.png'])
    expect(scripts[1]).toContain(path);
});
