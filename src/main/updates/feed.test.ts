/*
 * Checks the update feed by writing and reading it back, and by tables of cases. What feedText and
 * feedConfigText write must be accepted by their readers, and a release altered after signing must
 * be refused. The feed tests share one release and one Ed25519 key pair, which is made anew for
 * each run.
 */
import { createPublicKey, generateKeyPairSync } from 'node:crypto';
import { expect, test } from 'vitest';
import { feedConfigText, feedText, isUpdate, plainNotes, readFeed, readFeedConfig, THIS_SYSTEM } from './feed.js';

const { privateKey } = generateKeyPairSync('ed25519');
const key = createPublicKey(privateKey);
const release = {
  system: THIS_SYSTEM,
  version: '1.1.0',
  file: 'quorvel.run',
  size: 3,
  sha512: 'abc=',
  notes: [{ note: 'A' }, {}],
};

// Parts are compared as numbers, so 1.10.0 is newer than 1.9.9. With equal numbers, only an
// installed pre-release is replaced, as 1.1.0-beta.1 is by 1.1.0.
test.each([
  ['1.0.1', '1.0.0', true],
  ['1.10.0', '1.9.9', true],
  ['2.0.0', '1.9.9', true],
  ['1.0.0', '1.0.0', false],
  ['1.9.9', '1.10.0', false],
  ['0.9.9', '1.0.0', false],
  ['1.1.0-beta.1', '1.0.0', false],
  ['1.1.0-beta.2', '1.1.0-beta.1', false],
  ['1.1.0', '1.1.0-beta.1', true],
  ['1.0.9', '1.1.0-beta.1', false],
  ['newest', '1.0.0', false],
])('%s offered to %s: %s', (offered, installed, taken) => {
  expect(isUpdate(offered, installed)).toBe(taken);
});

test('a feed is accepted only exactly as it was signed', () => {
  const text = feedText(release, privateKey);
  expect(readFeed(text, key)).toMatchObject(release);
  const changed = {
    version: '1.2.0',
    system: 'linux-other',
    file: 'http://other/',
    size: 4,
    sha512: 'abd=',
    notes: 'B',
    signature: undefined,
  };
  // One field is altered at a time. The changed system also ends in "not signed", because the
  // signature is checked before the system.
  for (const [field, value] of Object.entries(changed))
    expect(() => readFeed(JSON.stringify({ ...JSON.parse(text), [field]: value }), key), field).toThrow('not signed');
  expect(() => readFeed(text, createPublicKey(generateKeyPairSync('ed25519').privateKey))).toThrow('not signed');
  // This feed is signed correctly, so it gets past the signature and is refused for its system
  // alone.
  expect(() => readFeed(feedText({ ...release, system: 'linux-other' }, privateKey), key)).toThrow('another kind of computer');
  // Object(null) is an empty object, so this fails at the signature and not with a TypeError.
  expect(() => readFeed('null', key)).toThrow('not signed');
  expect(() => readFeed('<html>', key)).toThrow('not readable');
});

test('update settings are read as they were written', () => {
  const config = readFeedConfig(feedConfigText({ feed: 'https://host/a/feed.json', key }));
  expect(config.feed).toBe('https://host/a/feed.json');
  expect(config.key.equals(key)).toBe(true);
  expect(() => readFeedConfig('feed: https://host/feed.json\n')).toThrow();
});

test.each([
  ['<ul><li>Fix A</li><li>Fix B</li></ul>', '- Fix A\n- Fix B'],
  [
    '<H2 class="x">New</H2><p>One<br/>two&nbsp;&amp; \t three</p><p></p><div></div><p>End</p>',
    'New\nOne\ntwo &amp; three\n\nEnd',
  ],
  [[{ note: '<b>1.1</b>' }, { note: null }, {}, { note: '1.0' }], '1.1\n\n1.0'],
  ['x'.repeat(4500), `${'x'.repeat(4000)}...`],
  ['x'.repeat(4000), 'x'.repeat(4000)],
])('release notes %#', (notes, text) => {
  expect(plainNotes(notes)).toBe(text);
});
