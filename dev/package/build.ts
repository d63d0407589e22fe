// Makes the one file that people download for Linux: a small shell script, and behind it an archive that holds
// Node.js, the built app, its production packages and its update settings.
import { createHash } from 'node:crypto';
import {
  copyFileSync,
  createReadStream,
  createWriteStream,
  existsSync,
  mkdirSync,
  mkdtempSync,
  readFileSync,
  rmSync,
} from 'node:fs';
import { chmod, writeFile } from 'node:fs/promises';
import { tmpdir } from 'node:os';
import { dirname, join } from 'node:path';
import { pipeline } from 'node:stream/promises';
import { FEED_CONFIG_FILE, feedConfigText, THIS_SYSTEM, type FeedConfig } from '../../src/main/updates/feed.js';
import { run } from '../../src/system/run.js';

/** The first start unpacks the archive beside the builds of earlier versions, and deletes those that nobody is running. */
const head = (name: string, id: string) => `#!/bin/sh
# Quorvel ${name}
file=$(readlink -f "$0")
cache="\${XDG_CACHE_HOME:-$HOME/.cache}/quorvel"
app="$cache/${id}"
count() { find "$1" -type f ! -name .files 2>/dev/null | wc -l; }
if [ "$(count "$app")" != "$(cat "$app/.files" 2>/dev/null)" ]; then # not unpacked yet, or a cache cleaner was here
  mkdir -p "$cache" && cache=$(cd "$cache" && pwd -P) && new=$(mktemp -d "$cache/.new-XXXXXX") || exit 1
  if ! tail -n +LINES "$file" | tar -xzo -C "$new"; then
    rm -rf "$new"
    echo "Quorvel could not unpack itself into $cache." >&2
    exit 1
  fi
  count "$new" > "$new/.files"
  [ "$(count "$app")" = "$(cat "$app/.files" 2>/dev/null)" ] || rm -rf "$app"
  mv -T "$new" "$app" 2>/dev/null || rm -rf "$new" # another start was quicker
  for old in "$cache"/*/; do
    [ "$old" = "$cache/${id}/" ] || ls -l /proc/[0-9]*/exe 2>/dev/null | grep -qF " \${old}node" || rm -rf "$old"
  done
  find "$cache" -maxdepth 1 -name '.new-*' -mmin +60 -exec rm -rf {} +
fi
APPIMAGE="$file" exec "$app/node" "$app/build/app/main/index.js" "$@"
exit 1
`;

const NODE_LICENSE = 'LICENSE.node';

interface Lock {
  packages: Record<string, { dev?: boolean }>;
}

/** Node.js demands its license with each copy. It lies in its folder, or where the system's packages have theirs. */
function nodeLicense(): string | undefined {
  const folder = join(dirname(process.execPath), '..');
  return ['LICENSE', 'share/doc/nodejs/LICENSE', 'share/doc/nodejs/copyright']
    .map(name => join(folder, name))
    .find(name => existsSync(name) && readFileSync(name, 'utf8').includes('Node.js'));
}

/** Why the Node.js that runs this cannot be packaged; null if it can. */
export function nodeProblem(): string | null {
  if ((process.config.variables as { node_shared?: boolean }).node_shared)
    return 'This Node.js keeps its code in a library of the system. Package with one from nodejs.org.';
  return nodeLicense() ? null : 'The license of this Node.js was not found. Package with one from nodejs.org.';
}

/** The packages inside others are copied with them. */
function productionPackages(root: string): string[] {
  const { packages } = JSON.parse(readFileSync(join(root, 'node_modules/.package-lock.json'), 'utf8')) as Lock;
  return Object.keys(packages).filter(path => !packages[path]!.dev && path.lastIndexOf('node_modules/') === 0);
}

/** Returns the path of the file. Its second line names the build. */
export async function buildPackage(options: {
  root: string;
  folder: string;
  version: string;
  updates: FeedConfig;
}): Promise<string> {
  const { root, folder, version } = options;
  if (process.platform !== 'linux') throw new Error('Only Linux has packages of this kind.');
  const problem = nodeProblem();
  if (problem) throw new Error(problem);
  const own = mkdtempSync(join(tmpdir(), 'quorvel-package-'));
  try {
    copyFileSync(process.execPath, join(own, 'node'));
    copyFileSync(nodeLicense()!, join(own, NODE_LICENSE));
    const { name, productName, type } = JSON.parse(readFileSync(join(root, 'package.json'), 'utf8')) as Record<string, string>;
    await writeFile(join(own, 'package.json'), JSON.stringify({ name, productName, version, type }));
    await writeFile(join(own, FEED_CONFIG_FILE), feedConfigText(options.updates));

    const archive = join(own, 'archive');
    const what = [
      '-C',
      own,
      'node',
      NODE_LICENSE,
      'package.json',
      FEED_CONFIG_FILE,
      '-C',
      root,
      'build/app',
      'ui/out',
      ...productionPackages(root),
    ];
    const forCompilers = ['--exclude=*.map', '--exclude=*.d.ts', '--exclude=*.d.mts', '--exclude=*.d.cts'];
    const packed = await run('tar', ['-czf', archive, '--owner=0', '--group=0', ...forCompilers, ...what]);
    if (!packed.ok) throw new Error(packed.stderr);
    const hash = createHash('sha256');
    await pipeline(createReadStream(archive), hash);

    const script = head(`${version} ${THIS_SYSTEM}`, `${version}-${hash.digest('hex').slice(0, 16)}`);
    const file = join(folder, `quorvel-${version}-${THIS_SYSTEM}.run`);
    mkdirSync(folder, { recursive: true });
    await writeFile(file, script.replace('LINES', String(script.split('\n').length)));
    await pipeline(createReadStream(archive), createWriteStream(file, { flags: 'a' }));
    await chmod(file, 0o755);
    return file;
  } finally {
    rmSync(own, { recursive: true, force: true });
  }
}
