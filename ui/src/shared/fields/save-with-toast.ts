import { sentenceOf } from '../../api/sentence.js';
import { toast } from '../../kit/toaster.js';

/** True when it was saved. A failure is told here and nowhere else. */
export async function saveWithToast(save: () => Promise<unknown>): Promise<boolean> {
  try {
    await save();
    return true;
  } catch (e) {
    toast.error(e instanceof Error ? sentenceOf(e) : 'Could not save');
    return false;
  }
}
