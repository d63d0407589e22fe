// The real agent tools that the chat can talk to: installed on demand, and set up in a home folder of their own to talk to the scripted model.
import { execFile, type ChildProcess } from 'node:child_process';
import { createHash } from 'node:crypto';
import { existsSync, rmSync } from 'node:fs';
import { cp, mkdir, mkdtemp, readFile, rename, writeFile } from 'node:fs/promises';
import { homedir } from 'node:os';
import { delimiter, dirname, join } from 'node:path';
import { fileURLToPath } from 'node:url';
import { promisify } from 'node:util';
import { CHAT_CLIS, type ChatCli } from '../../src/contract/chat.js';

export const TOOLS = CHAT_CLIS;
export type ToolId = ChatCli;
export type Environment = Record<string, string>;

export interface HomeOptions {
  /** An empty folder. */
  home: string;
  modelUrl: string;
  /** The folders in which no tool asks "Do you trust this folder?". */
  trusted?: string[];
  /** Added after the tools' own folders in the search path. It must contain Node.js. */
  path?: string;
}

/** The files of a home folder by path, each a text or JSON, and the variables that go with them. */
type Setup = (options: { home: string; modelUrl: string; trusted: string[] }) => {
  files: Record<string, string | object>;
  env: Environment;
};

const KEY = 'scripted';

const SETUPS: Record<ToolId, Setup> = {
  claude: ({ modelUrl, trusted }) => ({
    files: {
      // In the tool's own default, auto mode, a service checks each action, and the scripted model does not have it.
      // Nor can the model sum up the work for a user who comes back after some minutes.
      '.claude/settings.json': {
        permissions: { defaultMode: 'default', disableAutoMode: 'disable' },
        awaySummaryEnabled: false,
      },
      '.claude.json': {
        hasCompletedOnboarding: true,
        customApiKeyResponses: { approved: [KEY], rejected: [] },
        projects: Object.fromEntries(trusted.map(folder => [folder, { hasTrustDialogAccepted: true }])),
      },
    },
    env: {
      ANTHROPIC_BASE_URL: modelUrl,
      ANTHROPIC_API_KEY: KEY,
      CLAUDE_CODE_DISABLE_NONESSENTIAL_TRAFFIC: '1',
      CLAUDE_CODE_DISABLE_OFFICIAL_MARKETPLACE_AUTOINSTALL: '1',
    },
  }),

  codex: ({ modelUrl, trusted }) => ({
    files: {
      '.codex/config.toml': [
        'model_provider = "scripted"',
        'check_for_update_on_startup = false',
        '[analytics]\nenabled = false',
        // The daemon would go on running after the test, and copies 400 MB into the home folder.
        '[features]\nplugins = false\ndaemon_auto_start = false',
        `[model_providers.scripted]\nname = "Scripted"\nbase_url = "${modelUrl}/v1"\nwire_api = "responses"`,
        'request_max_retries = 0\nstream_max_retries = 0',
        ...trusted.map(folder => `[projects.${JSON.stringify(folder)}]\ntrust_level = "trusted"`),
        '',
      ].join('\n'),
    },
    env: {},
  }),

  opencode: ({ home, modelUrl }) => ({
    files: {
      '.config/opencode/opencode.json': {
        model: 'scripted/stand-in',
        enabled_providers: ['scripted'],
        share: 'disabled',
        provider: {
          scripted: {
            npm: '@ai-sdk/openai-compatible',
            options: { baseURL: `${modelUrl}/v1`, apiKey: KEY },
            models: {
              'stand-in': {
                attachment: true,
                modalities: { input: ['text', 'image'], output: ['text'] },
                limit: { context: 200_000, output: 8000 },
                cost: { input: 1, output: 5 },
              },
            },
          },
        },
      },
    },
    env: {
      XDG_CONFIG_HOME: join(home, '.config'), // the app under test uses another folder
      OPENCODE_DISABLE_AUTOUPDATE: '1',
      OPENCODE_DISABLE_MODELS_FETCH: '1',
      OPENCODE_DISABLE_LSP_DOWNLOAD: '1',
      // It installs its plugin library into every configuration folder that it finds.
      npm_config_offline: 'true',
    },
  }),

  gemini: ({ modelUrl, trusted }) => ({
    files: {
      '.gemini/settings.json': {
        security: { auth: { selectedType: 'gemini-api-key' } },
        privacy: { usageStatisticsEnabled: false },
        general: { enableAutoUpdate: false, enableAutoUpdateNotification: false, maxAttempts: 1 },
      },
      '.gemini/trustedFolders.json': Object.fromEntries(trusted.map(folder => [folder, 'TRUST_FOLDER'])),
    },
    env: { GOOGLE_GEMINI_BASE_URL: modelUrl, GEMINI_API_KEY: KEY },
  }),

  qwen: ({ modelUrl }) => ({
    files: {
      '.qwen/settings.json': {
        security: { auth: { selectedType: 'openai' } },
        privacy: { usageStatisticsEnabled: false },
        general: { enableAutoUpdate: false },
        model: { generationConfig: { maxRetries: 0, modalities: { image: true } } },
        // Each of these sends requests of its own to the model after every turn.
        memory: { enableManagedAutoMemory: false, enableManagedAutoDream: false, enableAutoSkill: false },
        ui: { enableFollowupSuggestions: false },
      },
    },
    env: { OPENAI_BASE_URL: `${modelUrl}/v1`, OPENAI_API_KEY: KEY, OPENAI_MODEL: 'stand-in' },
  }),
};

// The build copies only code, so the compiled module looks among the sources too.
const PINNED = fileURLToPath(new URL('pinned', import.meta.url.replace('/build/dev/agents/', '/dev/agents/')));
export const CACHE = join(process.env['XDG_CACHE_HOME'] || join(homedir(), '.cache'), 'quorvel-agents');
const COMMANDS = 'node_modules/.bin';

/**
 * An install script puts the programs of these two in place. Newer versions of npm run it only if `package.json` allows it. The
 * scripts of the others compile or download what is not needed.
 */
const NEED_SCRIPTS: ToolId[] = ['claude', 'opencode'];

const NPM_OPTIONS = [
  '--include=optional', // the programs themselves are optional packages, which the user's settings may omit
  '--engine-strict=false', // a tool may ask for a newer Node.js than it needs
  '--min-release-age=0', // the user's settings may refuse packages of the last few days
  '--fetch-retry-maxtimeout=5000', // without a network, npm would otherwise wait for more than a minute
  '--fetch-retry-mintimeout=1000',
];

async function cacheFolderOf(tool: ToolId): Promise<string> {
  const lock = await readFile(join(PINNED, tool, 'package-lock.json'));
  return join(CACHE, `${tool}-${createHash('sha256').update(lock).digest('hex').slice(0, 12)}`);
}

export const isInstalled = async (tool: ToolId): Promise<boolean> => existsSync(await cacheFolderOf(tool));

/** Returns the folder of the tool's command, in the pinned version. If several processes install it, the first to finish wins. */
export async function install(tool: ToolId): Promise<string> {
  const folder = await cacheFolderOf(tool);
  if (!existsSync(folder)) {
    await mkdir(CACHE, { recursive: true });
    const draft = await mkdtemp(`${folder}-draft-`);
    let npm: ChildProcess | undefined;
    const discardDraft = () => {
      npm?.kill('SIGKILL');
      rmSync(draft, { recursive: true, force: true, maxRetries: 5 });
    };
    process.once('exit', discardDraft); // or each interrupted install would leave hundreds of megabytes
    try {
      await cp(join(PINNED, tool), draft, { recursive: true });
      // Not `npm ci`: it refuses a lock that lacks one of the builds for other systems, and OpenCode's does.
      const args = ['install', '--no-audit', '--no-fund', `--ignore-scripts=${!NEED_SCRIPTS.includes(tool)}`];
      const installing = promisify(execFile)('npm', [...args, ...NPM_OPTIONS], { cwd: draft });
      npm = installing.child;
      await installing;
      // npm reports success when an optional package could not be fetched, and the cache would keep the broken tool for good.
      const env = { PATH: [dirname(process.execPath), '/usr/bin', '/bin'].join(delimiter), HOME: draft };
      await promisify(execFile)(join(draft, COMMANDS, tool), ['--version'], { cwd: draft, env });
      await rename(draft, folder);
    } catch (error) {
      if (!existsSync(folder)) throw error; // otherwise another process was faster
    } finally {
      process.off('exit', discardDraft);
      discardDraft();
    }
  }
  return join(folder, COMMANDS);
}

/** Sets up the tools in the home folder. Returns their whole environment, without any variable of this process. */
export async function prepareHome(tools: readonly ToolId[], options: HomeOptions): Promise<Environment> {
  const { home, modelUrl, trusted = [], path = [dirname(process.execPath), '/usr/bin', '/bin'].join(delimiter) } = options;
  const commands = await Promise.all(tools.map(install));
  const PATH = [...commands, path].join(delimiter);
  const setups = tools.map(tool => SETUPS[tool]({ home, modelUrl, trusted }));
  // The app looks for agents through a login shell, and Debian's /etc/profile resets the search path.
  const profile = { '.profile': `export PATH='${PATH}'\n` };
  for (const [file, content] of [profile, ...setups.map(({ files }) => files)].flatMap(files => Object.entries(files))) {
    await mkdir(dirname(join(home, file)), { recursive: true });
    await writeFile(join(home, file), typeof content === 'string' ? content : JSON.stringify(content, null, 2));
  }
  await mkdir(join(home, 'tmp'), { recursive: true });
  const base = { HOME: home, TMPDIR: join(home, 'tmp'), PATH, SHELL: '/bin/bash', LANG: 'C.UTF-8' };
  const proxy = { HTTP_PROXY: modelUrl, HTTPS_PROXY: modelUrl, NO_PROXY: '127.0.0.1,localhost' };
  return Object.assign(base, proxy, ...setups.map(({ env }) => env));
}
