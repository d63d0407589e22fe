// Values that belong to one person on one server, such as the inbox and what they have begun to write. After a sign-in nobody
// knows yet whose the stored ones are, so until the server has said who signed in, they neither show nor change. What is written
// meanwhile is kept with the sign-in, and goes with it if another one follows.
import type { PersistStorage, StorageValue } from 'zustand/middleware';
import { NEW_SIGN_IN_KEY } from '#contract/storage.js';
import { listOf, recordOf, textOf } from '#contract/values.js';
import {
  persistedIn,
  readStored,
  readStoredJson,
  readStoredList,
  writeStored,
  writeStoredJson,
  writeStoredList,
} from './stored-values.js';

export const isOwnerKnown = (): boolean => readStored(NEW_SIGN_IN_KEY) === null;

/** Call it once the stored values are those of the signed-in person. The stores have to read them again afterwards. */
export const ownerIsKnown = (): void => writeStored(NEW_SIGN_IN_KEY, null);

/** By store, what was written since a sign-in whose person is not known yet. */
const writtenSince = () => recordOf(readStoredJson(NEW_SIGN_IN_KEY));
const writeSince = (name: string, value: unknown) => writeStoredJson(NEW_SIGN_IN_KEY, { ...writtenSince(), [name]: value });

/** As `persistedIn`, for a store whose content belongs to one person. */
export function ownedIn<Saved>(): PersistStorage<Saved> {
  const storage = persistedIn<Saved>();
  return {
    getItem: name =>
      isOwnerKnown() ? storage.getItem(name) : ((writtenSince()[name] as StorageValue<Saved> | undefined) ?? null),
    setItem(name, value) {
      if (isOwnerKnown()) storage.setItem(name, value);
      else writeSince(name, value);
    },
    removeItem: name => (isOwnerKnown() ? storage.removeItem(name) : undefined),
  };
}

/** As `readStoredList`, for a list that belongs to one person. */
export const readOwnedList = (key: string): readonly string[] =>
  isOwnerKnown() ? readStoredList(key) : listOf(writtenSince()[key]).map(textOf);

export function writeOwnedList(key: string, items: readonly string[]): void {
  if (isOwnerKnown()) writeStoredList(key, items);
  else writeSince(key, items);
}
