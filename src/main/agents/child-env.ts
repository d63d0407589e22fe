// The environment of every agent and shell that the app starts.
import { delimiter, dirname, isAbsolute } from 'node:path';

export type Environment = Record<string, string>;

/**
 * The variables that a running Claude Code session sets for its children. If the app was started from one, every agent would
 * otherwise run as a child of that session: without a transcript of its own, and with that session's effort.
 */
const SESSION_ONLY_VARS = [
  'CLAUDECODE',
  'CLAUDE_CODE_CHILD_SESSION',
  'CLAUDE_CODE_SESSION_ID',
  'CLAUDE_CODE_SESSION_ATTENDED',
  'CLAUDE_CODE_ENTRYPOINT',
  'CLAUDE_CODE_EXECPATH',
  'CLAUDE_CODE_MESSAGING_SOCKET',
  'CLAUDE_CODE_MESSAGING_TOKEN',
  'CLAUDE_CODE_SSE_PORT',
  'CLAUDE_PID',
  'CLAUDE_EFFORT',
];

/** The bridge's tool schemas take about 6% of the context. By default, Claude Code loads them only when needed from 10% on. */
const AGENT_DEFAULTS = { ENABLE_TOOL_SEARCH: 'auto:1' };

/** Claude Code prefers these to the login in its folder, so the wrong account would pay. */
const OTHER_LOGIN_VARS = ['ANTHROPIC_API_KEY', 'CLAUDE_CODE_OAUTH_TOKEN'];

/** Requests to the bridge and to dev servers must not go through a proxy, which would look for them on its own machine. */
const LOOPBACK = ['127.0.0.1', 'localhost'];

/** Some tools read only one of the two variables, and the system may have set one and the user the other. So both get all hosts. */
function withLoopbackDirect(env: Environment): Environment {
  const given = [env['no_proxy'], env['NO_PROXY']].flatMap(value => value?.split(',') ?? []).filter(Boolean);
  const exceptions = given.includes('*') ? '*' : [...new Set([...given, ...LOOPBACK])].join(',');
  return { ...env, no_proxy: exceptions, NO_PROXY: exceptions };
}

/** Returns a whole environment, which has to replace the app's own instead of being merged with it. */
export function childEnv(extra: Environment = {}, appEnv = process.env): Environment {
  const leftOut = [...SESSION_ONLY_VARS, ...('CLAUDE_CONFIG_DIR' in extra ? OTHER_LOGIN_VARS : [])];
  const inherited = Object.entries(appEnv).filter(([name, value]) => value !== undefined && !leftOut.includes(name));
  return withLoopbackDirect({ ...AGENT_DEFAULTS, ...(Object.fromEntries(inherited) as Environment), ...extra });
}

/**
 * Returns the environment for one tool, with the tool's folder on the search path. An app that was started from a desktop menu
 * has a shorter search path than the user's shell, and with nvm a tool's interpreter is in the tool's folder.
 */
export function toolEnv(toolPath: string, extra: Environment = {}, appEnv = process.env): Environment {
  const env = childEnv(extra, appEnv);
  const name = Object.keys(env).find(key => key.toUpperCase() === 'PATH') ?? 'PATH'; // "Path" on Windows
  const folders = env[name]?.split(delimiter) ?? [];
  if (isAbsolute(toolPath) && !folders.includes(dirname(toolPath))) env[name] = [dirname(toolPath), ...folders].join(delimiter);
  return env;
}
