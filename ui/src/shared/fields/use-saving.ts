import { useRef, useState } from 'react';
import { useNewest } from '../../api/answer.js';
import { saveWithToast } from './save-with-toast.js';

type Save = (change: () => Promise<unknown>) => Promise<boolean>;

/**
 * For a control that runs one change at a time. `saving` is true meanwhile, and a failure is shown in a toast. `save` resolves to
 * true when it has succeeded and the control is still there, so that it closes only its own dialog.
 */
export function useSaving(): [saving: boolean, save: Save] {
  const [saving, setSaving] = useState(false);
  const underWay = useRef(false); // `saving` only changes with the next render
  const { join } = useNewest();
  async function save(change: () => Promise<unknown>): Promise<boolean> {
    if (underWay.current) return false;
    underWay.current = true;
    setSaving(true);
    const isStillThere = join();
    const isSaved = await saveWithToast(change);
    underWay.current = false;
    setSaving(false);
    return isSaved && isStillThere();
  }
  return [saving, save];
}
