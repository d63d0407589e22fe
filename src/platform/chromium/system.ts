import { mkdir, writeFile } from 'node:fs/promises';
import { homedir } from 'node:os';
import { join } from 'node:path';
import type { System } from '../platform.js';
import { launch, run } from '../../system/run.js';
import type { ChromiumWindow } from './window.js';
import type { ChromiumWindows } from './windows.js';

/** In a desktop entry's command line. */
const quoted = (arg: string) => `"${arg.replace(/(["`$\\])/g, '\\$1').replace(/%/g, '%%')}"`;

export class Desktop implements System {
  #theme = 'system';

  constructor(private readonly windows: ChromiumWindows) {
    windows.opening.on(w => void this.#paint(w));
  }

  openExternal(url: string): void {
    if (process.platform === 'darwin') launch('open', [url]);
    else if (process.platform === 'win32') launch('rundll32', ['url.dll,FileProtocolHandler', url]);
    else launch('xdg-open', [url]);
  }

  notify({ title, body, onClick }: { title: string; body: string; onClick?: () => void }): void {
    void run('notify-send', ['--app-name=Quorvel', '--icon=quorvel', '--action=default=Open', '--', title, body]).then(answer => {
      if (answer?.out === 'default') onClick?.();
    });
  }

  /** Every window, also those opened later. */
  async setTheme(theme: 'system' | 'light' | 'dark'): Promise<void> {
    this.#theme = theme;
    await Promise.all(this.windows.all().map(w => this.#paint(w)));
  }

  async #paint(w: ChromiumWindow): Promise<void> {
    const features = this.#theme === 'system' ? [] : [{ name: 'prefers-color-scheme', value: this.#theme }];
    await w.page.send('Emulation.setEmulatedMedia', { features }).catch(() => {});
  }

  async registerScheme(scheme: string, command: string[]): Promise<void> {
    if (process.platform !== 'linux') return;
    const folder = join(process.env['XDG_DATA_HOME'] ?? join(homedir(), '.local/share'), 'applications');
    await mkdir(folder, { recursive: true });
    await writeFile(
      join(folder, 'quorvel.desktop'),
      `[Desktop Entry]\nType=Application\nName=Quorvel\nExec=${command.map(quoted).join(' ')} %u\nMimeType=x-scheme-handler/${scheme};\n`,
    );
    await run('xdg-mime', ['default', 'quorvel.desktop', `x-scheme-handler/${scheme}`]);
  }
}
