// Addresses that lead out of the app, into the system's own programs.
import type { Dialogs, System } from '../../platform/platform.js';
import { isSafeExternalUrl } from '../servers/urls.js';

export function createExternalLinks({
  system,
  dialogs,
}: {
  system: Pick<System, 'openExternal'>;
  dialogs: Pick<Dialogs, 'message'>;
}) {
  /** A page may ask for many addresses at once, and one box says it all. */
  let isTelling = false;

  async function tellOfMissing(url: string): Promise<void> {
    if (isTelling) return;
    isTelling = true;
    const message = 'This computer has no program that opens this link.';
    await dialogs.message({ kind: 'error', message, detail: url, buttons: ['OK'] }).finally(() => {
      isTelling = false;
    });
  }

  /** False when the address is not one for the system's programs, or there is none that opens it. */
  const tryOpenExternal = async (url: string) => isSafeExternalUrl(url) && system.openExternal(url);

  return {
    tryOpenExternal,
    /** Opens nothing that is not safe, and tells the user when there is no program for it. */
    async openExternalSafely(url: string): Promise<void> {
      if (isSafeExternalUrl(url) && !(await system.openExternal(url))) await tellOfMissing(url);
    },
  };
}
