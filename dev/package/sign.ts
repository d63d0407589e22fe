// Signs builds, and writes the feed from which installed ones learn of them.
import { createHash, createPrivateKey, generateKeyPairSync, type KeyObject } from 'node:crypto';
import { existsSync, mkdirSync, readFileSync, writeFileSync } from 'node:fs';
import { homedir } from 'node:os';
import { basename, dirname, join } from 'node:path';
import { feedText } from '../../src/main/updates/feed.js';

/** The private key of the file that QV_SIGNING_KEY names, or else the user's own, which is created if there is none. */
export function openSigningKey(): KeyObject {
  const file = process.env['QV_SIGNING_KEY'] || join(homedir(), '.config/quorvel-signing-key.pem');
  if (!process.env['QV_SIGNING_KEY'] && !existsSync(file)) {
    mkdirSync(dirname(file), { recursive: true });
    const pem = generateKeyPairSync('ed25519').privateKey.export({ type: 'pkcs8', format: 'pem' });
    writeFileSync(file, pem, { mode: 0o600, flag: 'wx' });
    console.log(`Made the signing key ${file}. Keep it: installed builds take no updates but those that it signs.`);
  }
  const key = createPrivateKey(readFileSync(file));
  if (key.asymmetricKeyType !== 'ed25519') throw new Error(`${file} holds no Ed25519 key.`);
  return key;
}

/** Writes the feed beside the build and returns its path. Both belong into the folder that the build's update settings name. */
export function writeFeed(build: string, notes: string, key: KeyObject): string {
  const bytes = readFileSync(build);
  const [, version, system] = /^#!.*\n# Quorvel (\S+) (\S+)\n/.exec(bytes.toString('latin1', 0, 200)) ?? [];
  if (!version || !system) throw new Error(`${build} is no packaged build.`);
  const sha512 = createHash('sha512').update(bytes).digest('base64');
  const feed = join(dirname(build), `${system}.json`);
  writeFileSync(feed, feedText({ version, system, file: basename(build), size: bytes.length, sha512, notes }, key));
  return feed;
}
