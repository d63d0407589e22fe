// What belongs to one person on one server, such as the inbox and what they have begun to write. After a sign-in nobody knows yet
// who it is, so their predecessor's values are put aside at once, and come back when the server says that it is the same person.
// What is written meanwhile is theirs.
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

const ACCOUNT_KEY = 'qv.inbox.account';
const asideOf = (owner: string) => `qv.inbox.others ${owner} `;
const emailOf = (account: string) => account.slice(account.indexOf(' ') + 1);

/** Chats are a person's own on every server. */
const groupsOf = (account: string) => [
  { owner: account, names: KEYS_OF_ACCOUNT },
  { owner: emailOf(account), names: [CHATS_KEY] },
];

function move(names: readonly string[], from: string, to: string | null): void {
  for (const name of names) {
    for (const key of [from + name, ...storedKeysOf(from + name)]) {
      const value = readStored(key);
      if (value === null) continue;
      if (to !== null) writeStored(to + key.slice(from.length), value);
      writeStored(key, null);
    }
  }
}

const IS_NEW = '1';
/** Whoever was signed in before, until the server has said who it is now. */
const predecessor = () => readStored(NEW_SIGN_IN_KEY);

export const isOwnerKnown = (): boolean => predecessor() === null;

function putAsideAfterSignIn(): void {
  if (predecessor() !== IS_NEW) return;
  const before = readStored(ACCOUNT_KEY);
  for (const { owner, names } of groupsOf(before ?? '')) move(names, '', before === null ? null : asideOf(owner));
  writeStored(ACCOUNT_KEY, null);
  writeStored(NEW_SIGN_IN_KEY, before ?? '');
}
putAsideAfterSignIn(); // before any store reads its values

/** Answers whether somebody else was signed in before. The stores have to read their values again after a sign-in. */
export function takeOver(account: string): { wasKnown: boolean; isSomebodyElse: boolean } {
  putAsideAfterSignIn();
  const before = predecessor();
  writeStored(ACCOUNT_KEY, account); // without a new sign-in, a new email is the same person's
  if (before === null) return { wasKnown: true, isSomebodyElse: false };
  for (const { owner, names } of groupsOf(account)) move(names, asideOf(owner), '');
  writeStored(NEW_SIGN_IN_KEY, null);
  return { wasKnown: false, isSomebodyElse: before !== '' && before !== account };
}
