import { useRef, useState } from 'react';
import { saveWithToast } from './save-with-toast.js';

/** For a control that runs one change at a time: `saving` is true meanwhile, and a failure is told in a toast. */
export function useSaving(): [saving: boolean, save: (change: () => Promise<unknown>) => Promise<void>] {
  const [saving, setSaving] = useState(false);
  const underWay = useRef(false); // `saving` is only true from the next render on
  async function save(change: () => Promise<unknown>): Promise<void> {
    if (underWay.current) return;
    underWay.current = true;
    setSaving(true);
    await saveWithToast(change);
    underWay.current = false;
    setSaving(false);
  }
  return [saving, save];
}
