// The format of the update feed, and of a build's settings for updates. dev/package writes both.
import { createPublicKey, sign, verify, type KeyObject } from 'node:crypto';
import { shorten } from '../../contract/text.js';

/** This file is beside the package.json of a packaged build. A build without it never looks for updates. */
export const FEED_CONFIG_FILE = 'app-update.yml';

export const THIS_SYSTEM = `${process.platform}-${process.arch}`;

export interface FeedConfig {
  feed: string;
  /** An Ed25519 key. The build accepts only releases that are signed with it. */
  key: KeyObject;
}

export const feedConfigText = ({ feed, key }: FeedConfig) =>
  `feed: ${feed}\nkey: ${key.export({ type: 'spki', format: 'der' }).toString('base64')}\n`;

export function readFeedConfig(text: string): FeedConfig {
  const value = (name: string) => new RegExp(`^${name}: (\\S+)$`, 'm').exec(text)?.[1] ?? '';
  const key = createPublicKey({ key: Buffer.from(value('key'), 'base64'), type: 'spki', format: 'der' });
  return { feed: new URL(value('feed')).href, key };
}

export interface Release {
  version: string;
  /** The system and the processor of the build, such as "linux-x64". */
  system: string;
  /** The address of the build, absolute or relative to the feed. */
  file: string;
  size: number;
  /** In base64. */
  sha512: string;
  /** HTML, or a list with an entry for each version since the last one. */
  notes: string | readonly { note?: string | null }[];
}

/** The signature covers the version and the system too. So an old build cannot be offered as a new version, or for another system. */
const signedPart = ({ version, system, file, size, sha512, notes }: Release) =>
  Buffer.from(JSON.stringify([version, system, file, size, sha512, notes]));

export const feedText = (release: Release, privateKey: KeyObject) =>
  `${JSON.stringify({ ...release, signature: sign(null, signedPart(release), privateKey).toString('base64') }, null, 2)}\n`;

/** Fails with a sentence for the user. */
export function readFeed(text: string, key: KeyObject): Release {
  let feed: Release & { signature?: unknown };
  try {
    feed = Object(JSON.parse(text));
  } catch {
    throw new Error('The update feed is not readable.');
  }
  if (!verify(null, signedPart(feed), key, Buffer.from(String(feed.signature), 'base64')))
    throw new Error('The update feed is not signed by the maker of this build.');
  if (feed.system !== THIS_SYSTEM) throw new Error('The update feed is for another kind of computer.');
  return feed;
}

const VERSION = /^(\d+)\.(\d+)\.(\d+)(-.+)?$/;

/** Never accepts a pre-release or an older version, whatever is installed. */
export function isUpdate(offered: string, installed: string): boolean {
  const [a, b] = [VERSION.exec(offered), VERSION.exec(installed)];
  if (!a || !b || a[4]) return false;
  const step = [1, 2, 3].map(i => Number(a[i]) - Number(b[i])).find(difference => difference !== 0);
  return step === undefined ? b[4] !== undefined : step > 0;
}

const NOTES_LIMIT = 4000;

/** The release notes as plain text, for the update card. */
export function plainNotes(notes: Release['notes']): string {
  const text = (typeof notes === 'string' ? notes : notes.map(entry => entry.note ?? '').join('\n'))
    .replace(/<li[^>]*>/gi, '- ')
    .replace(/<(br|\/p|\/li|\/h[1-6]|\/div)[^>]*>/gi, '\n')
    .replace(/<[^>]*>/g, ' ')
    .replace(/&nbsp;/g, ' ')
    .replace(/[ \t]+/g, ' ')
    .replace(/ ?\n ?/g, '\n')
    .replace(/\n{3,}/g, '\n\n')
    .trim();
  return shorten(text, NOTES_LIMIT);
}
