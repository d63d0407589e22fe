// The stored values that belong to one user on one server, such as the inbox and drafts. After a sign-in, the user is not known
// yet. So the previous user's values are put aside at once. They are restored when the server has named that user.
import { NEW_SIGN_IN_KEY } from '#contract/storage.js';
import { readStored, storedKeysOf, writeStored } from './stored-values.js';

export const DRAFTS_KEY = 'qv.drafts';
export const INBOX_KEY = 'qv.inbox.v2';
export const CHATS_KEY = 'qv.home.chats';
export const HANDOFF_SETTINGS_KEY = 'qv.handoff.settings';
/** The inbox, the drafts, the choices for handoffs, and the data by which polls recognise what is new. */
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

/** The owner of the values. Missing between a sign-in and the server's answer. */
const ACCOUNT_KEY = 'qv.inbox.account';
/** The owner of the values before the sign-in. */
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
// This has to run before a store reads its values.
if (!isOwnerKnown() && before !== null) {
  move(KEYS_OF_ACCOUNT, '', asideOf(before));
  move([CHATS_KEY], '', asideOf(emailOf(before))); // a user's chats are the same on all servers
  writeStored(PREDECESSOR_KEY, before);
  writeStored(ACCOUNT_KEY, null);
}

/** Call this when the server has said who is signed in. If the result is not 'nothing', the stores have to read their values again. */
export function takeOver(account: string): 'nothing' | 'same person' | 'another person' {
  writeStored(ACCOUNT_KEY, account); // without a new sign-in, a new email belongs to the same user
  if (isOwnerKnown()) return 'nothing';
  move(KEYS_OF_ACCOUNT, asideOf(account), '');
  move([CHATS_KEY], asideOf(emailOf(account)), '');
  writeStored(NEW_SIGN_IN_KEY, null);
  return [null, account].includes(readStored(PREDECESSOR_KEY)) ? 'same person' : 'another person';
}
