// The defaults that Qwen Code starts from. Its lists of rules are joined across all its settings, and one that denies or asks wins
// over one that allows, so the user's own settings cannot loosen these.
import { readFileSync } from 'node:fs';
import { dirname, join } from 'node:path';
import stripJsonComments from 'strip-json-comments';
import { listOf, parseRecord, recordOf } from '../../../contract/values.js';
import { BRIDGE_NAME } from './permissions.js';

const ASKED = [`mcp__${BRIDGE_NAME}`, 'Read', 'Grep', 'Glob', 'WebFetch', 'WebSearch'];
/** The agent is not offered it, but a slash command of the user's own can hold lines that run when it is typed. */
const DENIED = ['Bash'];

const SYSTEM_SETTINGS: Partial<Record<NodeJS.Platform, string>> = {
  darwin: '/Library/Application Support/QwenCode/settings.json',
  win32: 'C:\\ProgramData\\qwen-code\\settings.json',
};

/** What the machine's administrator has set: the chat's file takes the place of that one. */
function machineDefaults(env: NodeJS.ProcessEnv): Record<string, unknown> {
  const settings = env['QWEN_CODE_SYSTEM_SETTINGS_PATH'] || (SYSTEM_SETTINGS[process.platform] ?? '/etc/qwen-code/settings.json');
  const file = env['QWEN_CODE_SYSTEM_DEFAULTS_PATH'] || join(dirname(settings), 'system-defaults.json');
  try {
    return parseRecord(stripJsonComments(readFileSync(file, 'utf8'))) ?? {};
  } catch {
    return {}; // most machines have none
  }
}

export function qwenDefaults(env: NodeJS.ProcessEnv): string {
  const defaults = machineDefaults(env);
  const given = recordOf(defaults['permissions']);
  const withOwn = (name: string, own: string[]) => [...new Set([...listOf(given[name]), ...own])];
  const permissions = { ...given, ask: withOwn('ask', ASKED), deny: withOwn('deny', DENIED) };
  // A hook of the user's can answer a permission request before the user does.
  return JSON.stringify({ ...defaults, disableAllHooks: true, permissions }, null, 2);
}
