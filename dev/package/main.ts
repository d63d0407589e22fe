// npm run package: makes the build. npm run sign -- BUILD [NOTES]: writes the feed for it, with the release notes of an HTML file.
import { createPublicKey } from 'node:crypto';
import { readFileSync } from 'node:fs';
import { join, relative } from 'node:path';
import { fileURLToPath } from 'node:url';
import { buildPackage } from './build.js';
import { openSigningKey, writeFeed } from './sign.js';

const root = fileURLToPath(new URL('../../..', import.meta.url));
const [task, build, notes] = process.argv.slice(2);
try {
  const key = openSigningKey();
  if (task === 'sign') {
    if (!build) throw new Error('Say which build to sign: npm run sign -- BUILD [NOTES]');
    console.log(relative('', writeFeed(build, notes ? readFileSync(notes, 'utf8') : '', key)));
  } else {
    const { version } = JSON.parse(readFileSync(join(root, 'package.json'), 'utf8')) as { version: string };
    const feed = process.env['QV_UPDATE_FEED'] || `https://updates.quorvel.example/linux-${process.arch}.json`;
    const updates = { feed, key: createPublicKey(key) };
    console.log(relative('', await buildPackage({ root, folder: join(root, 'build/package'), version, updates })));
  }
} catch (e) {
  console.error((e as Error).message);
  process.exitCode = 1;
}
