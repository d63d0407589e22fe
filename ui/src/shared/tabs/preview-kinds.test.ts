import { expect, test } from 'vitest';
import { fileExtension, mimeTypeOf, previewKindOf } from './preview-kinds.js';

test('how a file can be previewed', () => {
  const names = ['Report.PDF', 'logo.SVG', 'src/Makefile', 'archive.zip', '.gitignore'];
  expect(names.map(previewKindOf)).toEqual(['pdf', 'image', 'text', null, 'text']);
  expect([fileExtension('C:\\a.b\\Dockerfile'), mimeTypeOf('notes.md')]).toEqual(['dockerfile', 'text/plain']);
});
