import { homedir } from 'node:os';
import { join } from 'node:path';

/** Where the app of this name keeps its data, unless it is told another folder. */
export function defaultDataDir(name: string): string {
  const home = homedir();
  if (process.platform === 'darwin') return join(home, 'Library/Application Support', name);
  if (process.platform === 'win32') return join(process.env['APPDATA'] || join(home, 'AppData/Roaming'), name);
  return join(process.env['XDG_CONFIG_HOME'] || join(home, '.config'), name.toLowerCase());
}
