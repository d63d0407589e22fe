// Small texts kept encrypted on disk. The key lies in the desktop's keyring, or in a file of the user's own.
import { createCipheriv, createDecipheriv, randomBytes } from 'node:crypto';
import { mkdir, readFile, writeFile } from 'node:fs/promises';
import { join } from 'node:path';
import type { Secrets } from '../platform.js';
import { within } from '../../system/signal.js';

interface Key {
  kind: 'keyring' | 'file';
  bytes: Buffer;
}

export class SecretBox implements Secrets {
  #key: Promise<Key> | null = null;
  constructor(
    private readonly name: string,
    private readonly dataDir: string,
  ) {}

  /** A key file that exists stays in use, so that what it encrypted stays readable. */
  async #find(): Promise<Key> {
    const path = join(this.dataDir, 'secret.key');
    const old = await readFile(path).catch(() => null);
    if (old?.length === 32) return { kind: 'file', bytes: old };
    const ring = await within(
      20_000,
      this.#fromKeyring().catch(() => null),
      null,
    ); // it may ask the user to unlock
    if (ring) return { kind: 'keyring', bytes: ring };
    await mkdir(this.dataDir, { recursive: true, mode: 0o700 });
    const bytes = randomBytes(32);
    await writeFile(path, bytes, { mode: 0o600 });
    return { kind: 'file', bytes };
  }

  async #fromKeyring(): Promise<Buffer> {
    const { AsyncEntry } = await import('@napi-rs/keyring');
    const entry = new AsyncEntry(this.name, 'data key');
    const stored = await entry.getPassword();
    if (stored) return Buffer.from(stored, 'base64');
    const bytes = randomBytes(32);
    await entry.setPassword(bytes.toString('base64'));
    return bytes;
  }

  #get(): Promise<Key> {
    return (this.#key ??= this.#find());
  }

  kind = async () => (await this.#get()).kind;

  async encrypt(text: string): Promise<Uint8Array> {
    const iv = randomBytes(12);
    const cipher = createCipheriv('aes-256-gcm', (await this.#get()).bytes, iv);
    const body = Buffer.concat([cipher.update(text, 'utf8'), cipher.final()]);
    return Buffer.concat([iv, cipher.getAuthTag(), body]);
  }

  async decrypt(bytes: Uint8Array): Promise<string> {
    const b = Buffer.from(bytes);
    const cipher = createDecipheriv('aes-256-gcm', (await this.#get()).bytes, b.subarray(0, 12), { authTagLength: 16 });
    cipher.setAuthTag(b.subarray(12, 28));
    return Buffer.concat([cipher.update(b.subarray(28)), cipher.final()]).toString('utf8');
  }
}
