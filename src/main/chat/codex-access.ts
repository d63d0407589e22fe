// What Codex may see and use in a chat. It cannot ask the user, so that is only what it needs, whatever the user's own settings
// allow it elsewhere.
import { existsSync, readdirSync, readFileSync, realpathSync } from 'node:fs';
import { dirname, join } from 'node:path';
import { parse } from 'smol-toml';
import { recordOf } from '../../contract/values.js';

const PROFILE = 'quorvel-chat';
const MACHINE_CONFIG = '/etc/codex/config.toml';
/** In the same folder, npm keeps the command's package and that of the program itself. */
const NPM_SCOPE = /^.*[\\/]@openai(?=[\\/])/;

/** Beside the folder of its program, an installation without npm keeps the programs that its commands use. */
const RESOURCES = ['codex-resources', 'codex-path'];

/**
 * Codex runs each command by way of its own program, so a sandbox without that runs none. Outside npm it may lie among the user's
 * own files, even in the home folder, so no folder counts there but its own.
 */
function programPaths(path: string): string[] {
  const program = realpathSync(path);
  const scope = NPM_SCOPE.exec(program)?.[0];
  if (scope) return [scope, ...readdirSync(scope).map(name => realpathSync(join(scope, name)))]; // pnpm keeps links there
  return [program, ...RESOURCES.map(name => join(dirname(program), '..', name)).filter(existsSync)];
}

/** The MCP servers that a configuration names. A name that is in none would keep Codex from starting. */
function serversIn(file: string): string[] {
  if (!existsSync(file)) return [];
  try {
    return Object.keys(recordOf(parse(readFileSync(file, 'utf8'))['mcp_servers'])).filter(name => name !== 'quorvel');
  } catch (error) {
    throw new Error(`Codex's configuration in ${file} cannot be read. Correct it and try again.`, { cause: error });
  }
}

export interface CodexPlace {
  /** The path of its command. */
  program: string;
  /** The folder of its configuration. */
  codexHome: string;
}

/** Its commands see nothing but the code and what they need to run, and cannot write or reach the network. */
function sandbox(program: string, codeFolder: string): string[] {
  const readable = new Set([':minimal', ...programPaths(program), codeFolder]);
  const filesystem = [...readable].map(path => `${JSON.stringify(path)}="read"`).join(',');
  return [`default_permissions="${PROFILE}"`, `permissions.${PROFILE}.filesystem={${filesystem}}`];
}

/** One table for all of them: in a setting of its own, a dot in a server's name would begin another key. */
function withoutServers(names: string[]): string[] {
  const switchedOff = [...new Set(names)].map(name => `${JSON.stringify(name)}={enabled=false}`);
  return switchedOff.length > 0 ? [`mcp_servers={${switchedOff.join(',')}}`] : [];
}

const NOTHING_TO_READ = ['features.shell_tool=false', 'features.view_image=false'];

/**
 * The settings for a turn. They come before those of the bridge, whose table the first one would replace. Attached images need
 * no rule, as they come with the message.
 */
export function codexAccess({ program, codexHome }: CodexPlace, codeFolder: string | null): string[] {
  return [
    ...withoutServers([join(codexHome, 'config.toml'), MACHINE_CONFIG].flatMap(serversIn)),
    'approval_policy="never"',
    'sandbox_mode="read-only"', // for versions that know no permission profiles
    ...(codeFolder ? sandbox(program, codeFolder) : NOTHING_TO_READ),
    'shell_environment_policy.inherit="core"', // the rest may hold the user's keys, and has the bridge's token
    'project_doc_max_bytes=0', // the chat folder has no AGENTS.md, and looking for one in the sandbox takes a while
    'features.apps=false',
    'features.plugins=false',
  ];
}
