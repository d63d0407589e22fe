import { useState } from 'react';
import { saveWithToast } from './save-with-toast.js';

/** For a control that runs one change at a time: `saving` is true meanwhile, and a failure is told in a toast. */
export function useSaving(): [saving: boolean, save: (change: () => Promise<unknown>) => Promise<void>] {
  const [saving, setSaving] = useState(false);
  async function save(change: () => Promise<unknown>): Promise<void> {
    if (saving) return;
    setSaving(true);
    await saveWithToast(change);
    setSaving(false);
  }
  return [saving, save];
}
