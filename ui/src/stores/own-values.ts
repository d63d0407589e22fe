// What belongs to one person on one server, such as the inbox and what they have begun to write. After a sign-in nobody knows yet
// who it is, so the values of whoever was there before are put aside at once, and come back when the server names that person again.
import { NEW_SIGN_IN_KEY } from '#contract/storage.js';
import { readStored, storedKeysOf, writeStored } from './stored-values.js';

export const DRAFTS_KEY = 'qv.drafts';
export const INBOX_KEY = 'qv.inbox.v2';
export const CHATS_KEY = 'qv.home.chats';
export const HANDOFF_SETTINGS_KEY = 'qv.handoff.settings';
/** The rows, the drafts, the choices for handed-over work, and the snapshots and lists by which the polls recognise what is new. */
const KEYS_OF_ACCOUNT = [
  DRAFTS_KEY,
  INBOX_KEY,
  'qv.inbox.tasks',
  'qv.inbox.ownChanges',
  'qv.inbox.wiki',
  'qv.handoff.seen',
  'qv.handoff.seen.v4',
  'qv.handoff.merged',
  HANDOFF_SETTINGS_KEY,
];

/** Whose the values are. It is missing between a sign-in and the server's answer. */
const ACCOUNT_KEY = 'qv.inbox.account';
/** Who was there before the sign-in. */
const PREDECESSOR_KEY = 'qv.inbox.predecessor';
const asideOf = (owner: string) => `qv.inbox.others ${owner} `;
const emailOf = (account: string) => account.slice(account.indexOf(' ') + 1);

function move(names: readonly string[], from: string, to: string): void {
  for (const name of names) {
    for (const key of [from + name, ...storedKeysOf(from + name)]) {
      const value = readStored(key);
      if (value === null) continue;
      writeStored(to + key.slice(from.length), value);
      writeStored(key, null);
    }
  }
}

export const isOwnerKnown = (): boolean => readStored(NEW_SIGN_IN_KEY) === null;

const before = readStored(ACCOUNT_KEY);
// Before any store reads its values.
if (!isOwnerKnown() && before !== null) {
  move(KEYS_OF_ACCOUNT, '', asideOf(before));
  move([CHATS_KEY], '', asideOf(emailOf(before))); // a person's chats are the same on every server
  writeStored(PREDECESSOR_KEY, before);
  writeStored(ACCOUNT_KEY, null);
}

/** The server has said who is signed in. Answers what that changes: the stores have to read their values again after a sign-in. */
export function takeOver(account: string): 'nothing' | 'same person' | 'another person' {
  writeStored(ACCOUNT_KEY, account); // without a new sign-in, a new email is the same person's
  if (isOwnerKnown()) return 'nothing';
  move(KEYS_OF_ACCOUNT, asideOf(account), '');
  move([CHATS_KEY], asideOf(emailOf(account)), '');
  writeStored(NEW_SIGN_IN_KEY, null);
  return [null, account].includes(readStored(PREDECESSOR_KEY)) ? 'same person' : 'another person';
}
