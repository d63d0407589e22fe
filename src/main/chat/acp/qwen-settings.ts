// The settings with which Qwen Code runs in a chat. They replace the settings that the machine's administrator has made for all
// users, and so include them. They take precedence over the user's own. Of all lists of rules together, a rule that denies or
// asks wins over one that allows.
import { readFileSync } from 'node:fs';
import { dirname, join } from 'node:path';
import stripJsonComments from 'strip-json-comments';
import { listOf, parseRecord, recordOf } from '../../../contract/values.js';
import { BRIDGE_NAME } from './permissions.js';

const ASKED = [`mcp__${BRIDGE_NAME}`, 'Read', 'Grep', 'Glob', 'WebFetch', 'WebSearch'];
/** The model is not offered this tool, but a slash command of the user can contain shell commands that run when it is typed. */
const DENIED = ['Bash'];

const MACHINE_SETTINGS: Partial<Record<NodeJS.Platform, string>> = {
  darwin: '/Library/Application Support/QwenCode/settings.json',
  win32: 'C:\\ProgramData\\qwen-code\\settings.json',
};

const machineSettings = (env: NodeJS.ProcessEnv): string =>
  env['QWEN_CODE_SYSTEM_SETTINGS_PATH'] || (MACHINE_SETTINGS[process.platform] ?? '/etc/qwen-code/settings.json');

/** By default, Qwen Code looks for the machine's defaults in the folder of the settings, which is another one in a chat. */
export const qwenDefaultsFile = (env: NodeJS.ProcessEnv): string =>
  env['QWEN_CODE_SYSTEM_DEFAULTS_PATH'] || join(dirname(machineSettings(env)), 'system-defaults.json');

function readMachineSettings(env: NodeJS.ProcessEnv): Record<string, unknown> {
  try {
    return parseRecord(stripJsonComments(readFileSync(machineSettings(env), 'utf8'))) ?? {};
  } catch {
    return {}; // most machines have no such file
  }
}

export function qwenSettings(env: NodeJS.ProcessEnv): string {
  const machine = readMachineSettings(env);
  const given = recordOf(machine['permissions']);
  const withOwn = (name: string, own: string[]) => [...new Set([...listOf(given[name]), ...own])];
  const settings = {
    ...machine,
    disableAllHooks: true, // a hook of the user could answer a permission request
    tools: { ...recordOf(machine['tools']), discoveryCommand: '' }, // the discovered tools would run without asking
    permissions: { ...given, ask: withOwn('ask', ASKED), deny: withOwn('deny', DENIED) },
  };
  return JSON.stringify(settings, null, 2);
}
