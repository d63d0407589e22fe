import { useState } from 'react';
import { saveWithToast } from './save-with-toast.js';

/**
 * A value that is saved as soon as it is chosen. The new one shows at once, and the old one comes back if the server refuses;
 * whenever `saved` changes, that is what shows.
 */
export function useSavedValue<T>(saved: T, save: (value: T) => Promise<unknown>) {
  const [followed, setFollowed] = useState(saved);
  const [shown, setShown] = useState(saved);
  const [saving, setSaving] = useState(false);
  if (saved !== followed) {
    setFollowed(saved);
    setShown(saved);
  }
  const choose = async (value: T) => {
    setShown(value);
    setSaving(true);
    const done = await saveWithToast(() => save(value));
    setSaving(false);
    if (!done) setShown(now => (now === value ? shown : now));
  };
  return { shown, saving, choose };
}
