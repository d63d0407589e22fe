// Encrypts short texts, with a key that is stored only in the desktop's keyring.
import { createCipheriv, createDecipheriv, randomBytes } from 'node:crypto';
import { within } from '../../system/signal.js';
import type { Secrets } from '../platform.js';

const CIPHER = 'aes-256-gcm';
const KEY_BYTES = 32;
const IV_BYTES = 12;
const TAG_BYTES = 16;
/** Leaves time for the user to unlock the keyring. */
const KEYRING_MS = 20_000;

async function keyFromKeyring(service: string): Promise<Buffer> {
  const { AsyncEntry } = await import('@napi-rs/keyring');
  // By default, Linux would fall back on the kernel's keyring, which loses everything at a restart.
  const entry = new AsyncEntry(service, 'data key', { linux: { store: 'secret-service' } });
  const stored = Buffer.from((await entry.getPassword()) ?? '', 'base64');
  if (stored.length === KEY_BYTES) return stored;
  const made = randomBytes(KEY_BYTES);
  await entry.setPassword(made.toString('base64'));
  return made;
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
