import { sentenceOf } from '../../api/sentence.js';
import { toast } from '../../kit/toaster.js';

/** Opens the address in the system's browser or mail program. A failure is shown in a toast. */
export const openExternal = (url: string): Promise<void> =>
  window.qv.openExternal(url).catch((e: unknown) => void toast.error(sentenceOf(e)));
