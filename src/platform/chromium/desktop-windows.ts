// Written from the documentation of the programs it calls; not yet run.
import { launch, run } from '../../system/run.js';
import type { Desktop } from './desktop.js';

/**
 * Runs a script, which finds the values in the variable $o. They are sent as JSON, and never become part of the script.
 * Characters outside ASCII are escaped, as PowerShell would read them by the system's code page.
 */
async function powershell(script: string, values: object): Promise<string[] | null> {
  const json = JSON.stringify(values).replace(/[^ -~]/g, sign => `\\u${sign.charCodeAt(0).toString(16).padStart(4, '0')}`);
  const set = `[Console]::OutputEncoding = [Text.Encoding]::UTF8; $o = [Console]::In.ReadToEnd() | ConvertFrom-Json; Add-Type -AssemblyName System.Windows.Forms;`;
  const answer = await run('powershell.exe', ['-NoProfile', '-STA', '-Command', set + script], { input: json });
  return answer.ok ? answer.stdout.split(/\r?\n/).filter(Boolean) : null;
}

const CHOOSE = {
  folder:
    '$d = New-Object Windows.Forms.FolderBrowserDialog; $d.Description = $o.title; if ($o.start) { $d.SelectedPath = $o.start }; if ($d.ShowDialog() -eq "OK") { $d.SelectedPath }',
  save: '$d = New-Object Windows.Forms.SaveFileDialog; $d.Title = $o.title; $d.FileName = $o.name; if ($d.ShowDialog() -eq "OK") { $d.FileName }',
};

export const windows: Desktop = {
  openExternal: url => launch('rundll32.exe', ['url.dll,FileProtocolHandler', url]),
  /** The message boxes of Windows cannot have buttons of our own, so the app shows its own window. */
  message: async () => null,
  choosePaths: question => powershell(CHOOSE[question.what], question),
  notify: async () => false,

  async registerScheme(scheme, command) {
    const key = `HKCU\\Software\\Classes\\${scheme}`;
    const line = [...command, '%1'].map(arg => `"${arg}"`).join(' ');
    await run('reg.exe', ['add', key, '/v', 'URL Protocol', '/d', '', '/f']);
    await run('reg.exe', ['add', `${key}\\shell\\open\\command`, '/d', line, '/f']);
  },

  nameWindows: async () => {},
  watchSleep: async () => false,
  showProgress: () => {},
  dateLocale: () => null,
  windowButtons: async () => ({ left: 0, right: 120 }),
};
