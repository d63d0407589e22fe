/*
 * Checks the Windows commands of `commandOf`, with the platform passed in so that other systems
 * can run this too.
 */
import { join } from 'node:path';
import { expect, test } from 'vitest';
import { newFolder, writeFiles } from '../../dev/test-folder.js';
import { commandOf } from './command.js';

test("on Windows, the target of npm's shim is started directly, so that the tool gets line breaks", () => {
  const folder = writeFiles(newFolder(), {
    'tool.cmd': 'SET "_prog=node"\r\nendLocal & "%_prog%"  "%dp0%\\node_modules\\tool\\cli.js" %*\r\n',
    'node_modules/tool/cli.js': '',
  });
  const args = [join(folder, 'node_modules/tool/cli.js'), 'one\ntwo'];
  expect(commandOf(join(folder, 'tool.cmd'), ['one\ntwo'], 'win32')).toEqual({ file: 'node.exe', args });
});

test('the arguments of any other batch file cannot end its command', () => {
  // The inner quote becomes `\"`, and two passes turn its quote into `^"` and then `^^^"`, as the
  // second escapes the caret too. The line break ends up as an escaped space.
  const { file, args } = commandOf('tool.bat', ['a"&b\n%c%'], 'win32');
  expect([file, args.at(-1)]).toEqual(['cmd.exe', '"tool.bat ^^^"a\\^^^"^^^&b^^^ ^^^%c^^^%^^^""']);
});
