// An AppImage is not installed, so each start makes sure that the desktop opens quorvel:// links with it.
import { mkdirSync, readFileSync } from 'node:fs';
import { dirname, join } from 'node:path';
import { openLinksWith, quoteExecArg } from '../../system/link-handler.js';
import { writeWhole } from '../../system/write-file.js';
import { PROTOCOL } from '../sign-in/auth.js';

const DESKTOP_FILE = 'quorvel.desktop';
const ICON_FILE = 'quorvel.png';
const WM_CLASS = 'quorvel';

const desktopEntry = (appImage: string, icon: string) => `[Desktop Entry]
Type=Application
Name=Quorvel
Comment=Quorvel project management
Exec=${quoteExecArg(appImage)} %U
Icon=${icon}
Terminal=false
Categories=Office;
MimeType=x-scheme-handler/${PROTOCOL};
StartupWMClass=${WM_CLASS}
`;

function writeIfChanged(file: string, content: Buffer): void {
  try {
    if (readFileSync(file).equals(content)) return;
  } catch {
    // it is missing or cannot be read, so it is written again
  }
  mkdirSync(dirname(file), { recursive: true });
  writeWhole(file, content, 0o644);
}

/** Never fails. Without this, the app runs, but links do not open it. */
export async function integrateAppImage(options: { appImage: string; icon: string; dataHome: string }): Promise<void> {
  try {
    const icon = join(options.dataHome, 'icons', ICON_FILE);
    writeIfChanged(icon, readFileSync(options.icon));
    writeIfChanged(join(options.dataHome, 'applications', DESKTOP_FILE), Buffer.from(desktopEntry(options.appImage, icon)));
    await openLinksWith(DESKTOP_FILE, PROTOCOL);
  } catch (e) {
    console.warn('[linux] could not register the AppImage desktop entry', e);
  }
}
