// Values that belong to one person on one server, such as the inbox and what they have begun to write. After a sign-in nobody
// knows yet whose the stored ones are, so until the server has said who signed in, they neither show nor change.
import type { PersistStorage } from 'zustand/middleware';
import { NEW_SIGN_IN_KEY } from '#contract/storage.js';
import { persistedIn, readStored, writeStored } from './stored-values.js';

let isKnown = readStored(NEW_SIGN_IN_KEY) === null;
export const isOwnerKnown = (): boolean => isKnown;

/** Call it once the stored values are those of the signed-in person. The stores have to read them again afterwards. */
export function ownerIsKnown(): void {
  isKnown = true;
  writeStored(NEW_SIGN_IN_KEY, null);
}

/** As `persistedIn`, for a store whose content belongs to one person. */
export function ownedIn<Saved>(): PersistStorage<Saved> {
  const storage = persistedIn<Saved>();
  return {
    getItem: name => (isKnown ? storage.getItem(name) : null),
    setItem: (name, value) => (isKnown ? storage.setItem(name, value) : undefined),
    removeItem: name => (isKnown ? storage.removeItem(name) : undefined),
  };
}
