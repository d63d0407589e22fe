// Encrypts short texts, with a key that is stored only in the desktop's keyring.
import { createCipheriv, createDecipheriv, randomBytes } from 'node:crypto';
import { run } from '../../system/run.js';
import { within } from '../../system/signal.js';
import type { Secrets } from '../platform.js';

const CIPHER = 'aes-256-gcm';
const KEY_BYTES = 32;
const IV_BYTES = 12;
const TAG_BYTES = 16;
/** Leaves time for the user to unlock the keyring. */
const KEYRING_MS = 20_000;

/**
 * Prints the key, in base64. Runs in a process of its own, and is sent as text: while the keyring asks for its password, the
 * library keeps its process from ending.
 */
async function printKey(library: string, service: string, size: number): Promise<void> {
  const { AsyncEntry } = (await import(library)) as typeof import('@napi-rs/keyring');
  // By default, Linux would fall back on the kernel's keyring, which loses everything at a restart.
  const entry = new AsyncEntry(service, 'data key', { linux: { store: 'secret-service' } });
  let key = (await entry.getPassword()) ?? '';
  if (Buffer.from(key, 'base64').length !== size) {
    key = Buffer.from(crypto.getRandomValues(new Uint8Array(size))).toString('base64');
    await entry.setPassword(key);
  }
  process.stdout.write(key);
}

async function keyFromKeyring(service: string): Promise<Buffer> {
  const values = JSON.stringify([import.meta.resolve('@napi-rs/keyring'), service, KEY_BYTES]);
  const script = `await (${printKey.toString()})(...${values})`;
  // A module that the user's NODE_OPTIONS preload may print something, too.
  const options = { env: { NODE_OPTIONS: undefined } };
  const { ok, stdout, stderr } = await run(process.execPath, ['--input-type=module', '--eval', script], options);
  if (!ok) throw new Error(stderr);
  return Buffer.from(stdout, 'base64');
}

export function createSecrets(service: string): Secrets {
  let asking: Promise<Buffer | null> | undefined;
  function findKey(): Promise<Buffer | null> {
    asking ??= keyFromKeyring(service).catch(() => {
      asking = undefined; // next time the keyring may be there, or unlocked
      return null;
    });
    return within(KEYRING_MS, asking, null);
  }

  return {
    async encrypt(text) {
      const key = await findKey();
      if (!key) return null;
      const iv = randomBytes(IV_BYTES);
      const cipher = createCipheriv(CIPHER, key, iv);
      const body = Buffer.concat([cipher.update(text, 'utf8'), cipher.final()]);
      return Buffer.concat([iv, cipher.getAuthTag(), body]);
    },
    async decrypt(bytes) {
      const key = await findKey();
      if (!key) return null;
      try {
        const cipher = createDecipheriv(CIPHER, key, bytes.subarray(0, IV_BYTES), { authTagLength: TAG_BYTES });
        cipher.setAuthTag(bytes.subarray(IV_BYTES, IV_BYTES + TAG_BYTES));
        return Buffer.concat([cipher.update(bytes.subarray(IV_BYTES + TAG_BYTES)), cipher.final()]).toString();
      } catch {
        return null;
      }
    },
  };
}
