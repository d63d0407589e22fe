import { saveKeepingRows } from '../../api/user-busy.js';
import { sentenceOf } from '../../api/sentence.js';
import { toast, UNTIL_DISMISSED } from '../../kit/toaster.js';

const reasonOf = (e: unknown) => (e instanceof Error ? sentenceOf(e) : 'Could not save');

/** Resolves to true when the save succeeded. A failure is shown as a toast, so callers need not report it. */
export async function saveWithToast(save: () => Promise<unknown>): Promise<boolean> {
  try {
    await save();
    return true;
  } catch (e) {
    toast.error(reasonOf(e));
    return false;
  }
}

/** For a field that no longer shows what was entered. A text stays in the toast until it is saved or dismissed. */
export function holdInToast(reason: string, text: string | undefined, again?: () => unknown): void {
  toast.error(reason, {
    ...(text !== undefined && { description: text, ...UNTIL_DISMISSED }),
    ...(again && { action: { label: 'Try again', onClick: () => void again() } }),
  });
}

export interface Entered {
  /** What was typed; missing for a choice. */
  text?: string | undefined;
  /** Whether the field still shows it, or something newer. Then a toast with the reason is enough. */
  isShown?: () => boolean;
  /** In place of saving it once more without its field. */
  again?: () => unknown;
}

/** Every field that saves itself saves by this: what was entered is never lost by a failure. Resolves to true when it is saved. */
export async function saveEntered(save: () => Promise<unknown>, entered: Entered = {}): Promise<boolean> {
  const { text, isShown, again = () => saveEntered(save, { text }) } = entered;
  try {
    await saveKeepingRows(save); // whoever changes one record after the other picks the next one in a list beside the field
    return true;
  } catch (e) {
    if (isShown?.()) toast.error(reasonOf(e));
    else holdInToast(reasonOf(e), text, again);
    return false;
  }
}
