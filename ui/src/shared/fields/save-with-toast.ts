import { sentenceOf } from '../../api/sentence.js';
import { toast } from '../../kit/toaster.js';

/** Resolves to true when the save succeeded. A failure is shown as a toast, so callers need not report it. */
export async function saveWithToast(save: () => Promise<unknown>): Promise<boolean> {
  try {
    await save();
    return true;
  } catch (e) {
    toast.error(e instanceof Error ? sentenceOf(e) : 'Could not save');
    return false;
  }
}
