// Older versions of the app replaced Claude Code's status line by a script that read the usage. This undoes it.
import { chmodSync, readFileSync, realpathSync, statSync } from 'node:fs';
import { join } from 'node:path';
import { recordOf, textOf } from '../../../contract/values.js';
import { writeWhole } from '../../../system/write-file.js';
import type { Settings } from '../../settings.js';

const USAGE_DIR = 'usage';
const CLAUDE_RELAY_SCRIPT = 'claude-statusline-relay.sh';

function relayCommand(dataDir: string): string {
  const script = join(dataDir, USAGE_DIR, CLAUDE_RELAY_SCRIPT).replaceAll('\\', '/');
  return `/bin/sh '${script.replaceAll("'", "'\\''")}'`;
}

interface RelayOptions {
  settings: Settings;
  dataDir: string;
  env: NodeJS.ProcessEnv;
  home: string;
}

/** Restores the user's own status line. Only the app's script is replaced. Never fails. */
export function retireClaudeRelay({ settings, dataDir, env, home }: RelayOptions): void {
  const original = settings.get('claudeStatusLineOriginal');
  if (original !== undefined || settings.get('claudeUsageRelay') !== undefined)
    settings.set({ claudeUsageRelay: undefined, claudeStatusLineOriginal: undefined });
  try {
    // The file may be a link into the user's dotfiles, and has to stay one.
    const file = realpathSync(join(env['CLAUDE_CONFIG_DIR'] || join(home, '.claude'), 'settings.json'));
    const stored = recordOf(JSON.parse(readFileSync(file, 'utf8')));
    if (textOf(recordOf(stored['statusLine'])['command']).trim() !== relayCommand(dataDir)) return;
    const mode = statSync(file).mode & 0o777;
    writeWhole(file, `${JSON.stringify({ ...stored, statusLine: original || undefined }, null, 2)}\n`, mode);
    chmodSync(file, mode); // the new file's mode depends on the umask
  } catch {
    // Claude Code has no settings, or they cannot be read or written: they stay as they are.
  }
}
