import { readFileSync } from 'node:fs';
import type { RequestListener } from 'node:http';
import { createServer, type Server } from 'node:https';
import { join } from 'node:path';
import { run } from '../src/system/run.js';
import { newFolder } from './test-folder.js';

/** A site on 127.0.0.1 whose certificate is not trusted yet. `cert` is the file of the certificate, which also names intranet.example. */
export async function startSecureServer(respond: RequestListener): Promise<{ site: Server; cert: string }> {
  const folder = newFolder();
  const [key, cert] = [join(folder, 'key.pem'), join(folder, 'cert.pem')];
  const names = 'subjectAltName=DNS:intranet.example,IP:127.0.0.1';
  const files = ['-keyout', key, '-out', cert];
  await run('openssl', ['req', '-x509', '-newkey', 'ed25519', '-nodes', '-subj', '/CN=Company', '-addext', names, ...files]);
  const site = createServer({ key: readFileSync(key), cert: readFileSync(cert) }, respond);
  await new Promise<void>(listening => site.listen(0, '127.0.0.1', listening));
  return { site, cert };
}
