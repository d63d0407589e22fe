// What Codex may see and use in a chat. Since it cannot ask the user, that is only what it needs, even if the user's own settings
// allow more.
import { existsSync, readdirSync, readFileSync, realpathSync } from 'node:fs';
import { dirname, join } from 'node:path';
import { parse } from 'smol-toml';
import { recordOf } from '../../contract/values.js';

const PROFILE = 'quorvel-chat';
const MACHINE_CONFIG = '/etc/codex/config.toml';
/** npm installs the command's package and that of the program itself in the same folder. */
const NPM_SCOPE = /^.*[\\/]@openai(?=[\\/])/;

/** Installations without npm have these folders, with the programs that Codex's commands use, beside the program's own. */
const RESOURCES = ['codex-resources', 'codex-path'];

/**
 * Returns what the sandbox has to allow so that Codex can run commands, which it does through its own program. Without npm, the
 * program may be among the user's own files, even in the home folder, so no other folder is allowed.
 */
function programPaths(path: string): string[] {
  const program = realpathSync(path);
  const scope = NPM_SCOPE.exec(program)?.[0];
  if (scope) return [scope, ...readdirSync(scope).map(name => realpathSync(join(scope, name)))]; // pnpm has links there
  return [program, ...RESOURCES.map(name => join(dirname(program), '..', name)).filter(existsSync)];
}

/** The MCP servers in a configuration. Codex would not start with a server's name that is in none of them. */
function serversIn(file: string): string[] {
  if (!existsSync(file)) return [];
  try {
    return Object.keys(recordOf(parse(readFileSync(file, 'utf8'))['mcp_servers'])).filter(name => name !== 'quorvel');
  } catch (error) {
    throw new Error(`Codex's configuration in ${file} cannot be read. Correct it and try again.`, { cause: error });
  }
}

export interface CodexPlace {
  /** The path of Codex. */
  program: string;
  /** The folder of Codex's configuration. */
  codexHome: string;
}

/** Its commands can only read the code and what they need to run. They cannot write, or use the network. */
function sandbox(program: string, codeFolder: string): string[] {
  const readable = new Set([':minimal', ...programPaths(program), codeFolder]);
  const filesystem = [...readable].map(path => `${JSON.stringify(path)}="read"`).join(',');
  return [`default_permissions="${PROFILE}"`, `permissions.${PROFILE}.filesystem={${filesystem}}`];
}

/** All servers go into one table: in a setting of its own, a dot in a server's name would begin another key. */
function withoutServers(names: string[]): string[] {
  const switchedOff = [...new Set(names)].map(name => `${JSON.stringify(name)}={enabled=false}`);
  return switchedOff.length > 0 ? [`mcp_servers={${switchedOff.join(',')}}`] : [];
}

const NOTHING_TO_READ = ['features.shell_tool=false', 'features.view_image=false'];

/**
 * The settings for a turn. They have to come before those of the bridge, since the first one would replace the bridge's table.
 * Attached images need no rule: they are sent with the message.
 */
export function codexAccess({ program, codexHome }: CodexPlace, codeFolder: string | null): string[] {
  return [
    ...withoutServers([join(codexHome, 'config.toml'), MACHINE_CONFIG].flatMap(serversIn)),
    'approval_policy="never"',
    'sandbox_mode="read-only"', // for versions without permission profiles
    ...(codeFolder ? sandbox(program, codeFolder) : NOTHING_TO_READ),
    'shell_environment_policy.inherit="core"', // the other variables may contain the user's keys, and do contain the bridge's token
    'project_doc_max_bytes=0', // the chat folder has no AGENTS.md, and looking for one in the sandbox takes time
    'features.apps=false',
    'features.plugins=false',
  ];
}
