// Installs what is missing before the app or its tests run: npm packages and the programs they need.
// Plain JavaScript without dependencies, as it runs before anything is installed.
import { execFileSync, spawnSync } from 'node:child_process';
import { createHash } from 'node:crypto';
import { existsSync, mkdirSync, readFileSync, writeFileSync } from 'node:fs';
import { delimiter, join } from 'node:path';
import { fileURLToPath } from 'node:url';

const root = fileURLToPath(new URL('..', import.meta.url));

/** The app looks for the same ones in src/platform/chromium/find.ts, which cannot run before there are packages. */
const BROWSERS = [
  'chromium',
  'chromium-browser',
  'google-chrome-stable',
  'google-chrome',
  'microsoft-edge-stable',
  'microsoft-edge',
];
/** The possible names of each program, and the Debian package that contains it. */
const APP = [
  { names: ['git'], package: 'git' },
  { names: BROWSERS, package: 'chromium' },
  { names: ['xdg-open'], package: 'xdg-utils' },
];
const TESTS = [
  { names: ['Xvfb'], package: 'xvfb' },
  { names: ['xdotool'], package: 'xdotool' },
  { names: ['xprop'], package: 'x11-utils' },
  { names: ['xclip'], package: 'xclip' },
  { names: ['openbox'], package: 'openbox' },
  { names: ['dbus-monitor'], package: 'dbus' },
  { names: ['gio'], package: 'libglib2.0-bin' },
  { names: ['dunst'], package: 'dunst' },
  { names: ['zenity'], package: 'zenity' },
  { names: ['hunspell'], package: 'hunspell' },
  { names: ['gh'], package: 'gh' },
  { names: ['ssh-keygen'], package: 'openssh-client' },
  { names: ['openssl'], package: 'openssl' },
  { names: ['curl'], package: 'curl' },
  { names: ['less'], package: 'less' },
  { names: ['xterm'], package: 'xterm' },
  { names: ['gnome-keyring-daemon'], package: 'gnome-keyring' },
];

const NPM_ARGS = [
  ...['ci', '--no-audit', '--no-fund', '--loglevel=error'],
  // The user's own settings, or NODE_ENV=production, may leave out packages that the build needs, or refuse some.
  ...['--include=dev', '--include=optional', '--include=peer', '--legacy-peer-deps=false', '--engine-strict=false'],
  // As the lock file has no addresses, npm would apply a minimum age in the user's settings even to packages whose hash it knows.
  '--min-release-age=0',
];

function fail(sentence) {
  console.error(sentence);
  process.exit(1);
}

/** Changes with the packages that the app needs, and with those that are there: npm keeps a list of them. */
function stateOfPackages() {
  const lists = ['package-lock.json', 'node_modules/.package-lock.json'].map(name => join(root, name));
  const hash = createHash('sha256');
  for (const list of lists.filter(existsSync)) hash.update(readFileSync(list));
  return hash.digest('hex');
}

function installPackages() {
  const note = join(root, 'node_modules/.installed-lock');
  if (existsSync(note) && readFileSync(note, 'utf8') === stateOfPackages()) return;
  console.log('Installing npm packages ...');
  // npm is started by its script, as it is no program of its own on Windows. Other package managers give the path of theirs.
  const { npm_execpath: script = '' } = process.env;
  const done = script.endsWith('npm-cli.js')
    ? spawnSync(process.execPath, [script, ...NPM_ARGS], { cwd: root, stdio: 'inherit' })
    : spawnSync('npm', NPM_ARGS, { cwd: root, stdio: 'inherit' });
  if (done.status !== 0) fail('The npm packages could not be installed; the lines above say why.');
  mkdirSync(join(root, 'node_modules'), { recursive: true });
  writeFileSync(note, stateOfPackages());
}

const onPath = name => (process.env.PATH ?? '').split(delimiter).some(folder => folder && existsSync(join(folder, name)));

function installPrograms(programs) {
  if (process.platform !== 'linux') return; // elsewhere, the app itself says what is missing
  const missing = programs
    .filter(p => !p.names.some(onPath) && !(p.package === 'chromium' && process.env.QV_BROWSER))
    .map(p => p.package);
  if (missing.length === 0) return;
  const byHand = `Install these programs and start again: ${missing.join(', ')} (on Debian: sudo apt-get install ${missing.join(' ')}).`;
  if (!installByApt(missing)) fail(byHand);
}

/** Returns false if installing is not up to this script, or has failed. */
function installByApt(names) {
  if (process.getuid() !== 0 || !onPath('apt-get')) return false;
  console.log(`Installing ${names.join(', ')} ...`);
  const env = { ...process.env, DEBIAN_FRONTEND: 'noninteractive' };
  try {
    execFileSync('apt-get', ['update', '-qq'], { env, stdio: ['ignore', 'ignore', 'inherit'] });
    execFileSync('apt-get', ['install', '-y', '-qq', ...names], { env, stdio: ['ignore', 'ignore', 'inherit'] });
    return true;
  } catch {
    return false;
  }
}

/** The browser draws emoji with a system font, and shows empty boxes without one. Nothing else needs it. */
function installEmojiFont() {
  if (process.platform !== 'linux' || !onPath('fc-list')) return;
  const found = spawnSync('fc-list', [':lang=und-zsye'], { encoding: 'utf8' });
  if (found.status !== 0 || found.stdout.trim() !== '' || installByApt(['fonts-noto-color-emoji'])) return;
  console.log('Emoji will show as empty boxes until a font has them, such as fonts-noto-color-emoji.');
}

const [major, minor] = process.versions.node.split('.').map(Number);
if (major < 20 || (major === 20 && minor < 19)) fail(`Quorvel needs Node.js 20.19 or newer; this is ${process.version}.`);
installPackages();
installPrograms(process.argv.includes('--tests') ? [...APP, ...TESTS] : APP);
installEmojiFont();
