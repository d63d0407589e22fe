// The settings with which Qwen Code runs in a chat. They take the place of those that the machine's administrator has made for all
// users, and hold them too. They stand above the user's own: a single value wins, and of all lists of rules together, one that
// denies or asks wins over one that allows.
import { readFileSync } from 'node:fs';
import { dirname, join } from 'node:path';
import stripJsonComments from 'strip-json-comments';
import { listOf, parseRecord, recordOf } from '../../../contract/values.js';
import { BRIDGE_NAME } from './permissions.js';

const ASKED = [`mcp__${BRIDGE_NAME}`, 'Read', 'Grep', 'Glob', 'WebFetch', 'WebSearch'];
/** The agent is not offered it, but a slash command of the user's own can hold lines that run when it is typed. */
const DENIED = ['Bash'];

const MACHINE_SETTINGS: Partial<Record<NodeJS.Platform, string>> = {
  darwin: '/Library/Application Support/QwenCode/settings.json',
  win32: 'C:\\ProgramData\\qwen-code\\settings.json',
};

const machineSettings = (env: NodeJS.ProcessEnv): string =>
  env['QWEN_CODE_SYSTEM_SETTINGS_PATH'] || (MACHINE_SETTINGS[process.platform] ?? '/etc/qwen-code/settings.json');

/** Qwen Code would look for the machine's defaults beside the settings, which lie elsewhere in a chat. */
export const qwenDefaultsFile = (env: NodeJS.ProcessEnv): string =>
  env['QWEN_CODE_SYSTEM_DEFAULTS_PATH'] || join(dirname(machineSettings(env)), 'system-defaults.json');

function readMachineSettings(env: NodeJS.ProcessEnv): Record<string, unknown> {
  try {
    return parseRecord(stripJsonComments(readFileSync(machineSettings(env), 'utf8'))) ?? {};
  } catch {
    return {}; // most machines have none
  }
}

export function qwenSettings(env: NodeJS.ProcessEnv): string {
  const machine = readMachineSettings(env);
  const given = recordOf(machine['permissions']);
  const withOwn = (name: string, own: string[]) => [...new Set([...listOf(given[name]), ...own])];
  const settings = {
    ...machine,
    disableAllHooks: true, // one of the user's can answer a permission request before the user does
    tools: { ...recordOf(machine['tools']), discoveryCommand: '' }, // the tools that it finds would run unasked
    permissions: { ...given, ask: withOwn('ask', ASKED), deny: withOwn('deny', DENIED) },
  };
  return JSON.stringify(settings, null, 2);
}
