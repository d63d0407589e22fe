/*
 * Checks the text written to desktop entries and association lists, without touching the system's
 * own.
 */
import { expect, test } from 'vitest';
import { quoteExecArg, withAssociation } from './link-handler.js';

// A percent sign is doubled but needs no quotes; a space does.
test.each([
  ['/opt/Quorvel-1.0_é.run', '/opt/Quorvel-1.0_é.run'],
  ['/opt/100%.run', '/opt/100%%.run'],
  ['/my apps/Quorvel.run', '"/my apps/Quorvel.run"'],
  ['/a "b" $c`d\\e', '"/a \\"b\\" \\$c\\`d\\\\e"'],
])('%s as an argument in a desktop entry', (path, written) => {
  expect(quoteExecArg(path)).toBe(written);
});

// In the last row, the search stops at the next header, so the default `b.desktop` is not taken
// for an association.
test.each([
  ['an empty file', '', '[Added Associations]\nx/q=q.desktop;\n'],
  [
    'a file without associations',
    '[Default Applications]\nx/q=q.desktop\n\n',
    '[Default Applications]\nx/q=q.desktop\n\n[Added Associations]\nx/q=q.desktop;\n',
  ],
  [
    'associations of other types',
    '[Added Associations]\ntext/html=b.desktop;\n',
    '[Added Associations]\nx/q=q.desktop;\ntext/html=b.desktop;\n',
  ],
  ['another program', '[Added Associations]\nx/q=b.desktop;\n', '[Added Associations]\nx/q=q.desktop;b.desktop;\n'],
  [
    'a default in a later group',
    '[Added Associations]\n[Default Applications]\nx/q=b.desktop\n',
    '[Added Associations]\nx/q=q.desktop;\n[Default Applications]\nx/q=b.desktop\n',
  ],
])('an association is added to %s, once', (_, before, after) => {
  expect(withAssociation(before, 'x/q', 'q.desktop')).toBe(after);
  // A second pass must change nothing, as `openLinksWith` writes the file only if the text
  // differs.
  expect(withAssociation(after, 'x/q', 'q.desktop')).toBe(after);
});
