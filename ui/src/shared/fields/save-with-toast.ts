import { sentenceOf } from '../../api/sentence.js';
import { saveKeepingRows } from '../../api/user-busy.js';
import { toast, UNTIL_DISMISSED } from '../../kit/toaster.js';

const reasonOf = (e: unknown) => (e instanceof Error ? sentenceOf(e) : 'Could not save');

/** Resolves to true when the save succeeded. A failure is shown in a toast, so callers need not show it. */
export async function saveWithToast(save: () => Promise<unknown>): Promise<boolean> {
  try {
    await save();
    return true;
  } catch (e) {
    toast.error(reasonOf(e));
    return false;
  }
}

/** For a field that no longer shows what was entered. A typed text stays in the toast until it is saved or dismissed. */
export function holdInToast(reason: string, text: string | undefined, again?: () => unknown): void {
  toast.error(reason, {
    ...(text !== undefined && { description: text, ...UNTIL_DISMISSED }),
    ...(again && { action: { label: 'Try again', onClick: () => void again() } }),
  });
}

export interface Entered {
  /** What was typed; missing for a choice. */
  text?: string | undefined;
  /** Whether the field still shows the text, or a newer one. Then a toast with the reason is enough. */
  isShown?: () => boolean;
  /** What "Try again" does, if not saving it once more without the field. */
  again?: () => unknown;
}

/** Used by every field that saves itself, so that a failure never loses what was entered. Resolves to true when it is saved. */
export async function saveEntered(save: () => Promise<unknown>, entered: Entered = {}): Promise<boolean> {
  const { text, isShown, again = () => saveEntered(save, { text }) } = entered;
  try {
    await saveKeepingRows(save); // the user may be changing one record after the other, and picks the next one in a list beside the field
    return true;
  } catch (e) {
    if (isShown?.()) toast.error(reasonOf(e));
    else holdInToast(reasonOf(e), text, again);
    return false;
  }
}
