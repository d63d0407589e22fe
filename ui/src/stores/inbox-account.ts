// The inbox and the drafts belong to one person on one server, and the chats to one person wherever they sign in. When somebody
// else does on this computer, they are put aside until their owner comes back.
import { recordOf, textOf } from '#contract/values.js';
import { fetchMyProfile } from '../api/profile.js';
import { sharedLoad } from '../api/shared-load.js';
import { CHATS_KEY } from './chat/chat-storage.js';
import { addStoredChats } from './chat/home-chat.js';
import { useDrafts } from './drafts.js';
import { useHandoffSettings } from './handoff-settings.js';
import { useInbox } from './inbox.js';
import { isOwnerKnown, ownerIsKnown } from './own-values.js';
import { readStored, readStoredJson, writeStored, writeStoredJson } from './stored-values.js';

const ACCOUNT_KEY = 'qv.inbox.account';
/** What belongs to everybody but the signed-in person: by account the values of OWN_KEYS, and by email the chats. */
const PUT_ASIDE_KEY = 'qv.inbox.others';
/** The drafts, the rows, the choices for handed-over work, and the snapshots and lists by which the polls recognise what is new. */
const OWN_KEYS = [
  'qv.drafts',
  'qv.inbox.v2',
  'qv.inbox.tasks',
  'qv.inbox.ownChanges',
  'qv.inbox.wiki',
  'qv.handoff.seen',
  'qv.handoff.seen.v4',
  'qv.handoff.merged',
  'qv.handoff.settings',
];

function putAside(owner: string, keys: readonly string[]): void {
  const values = Object.fromEntries(keys.map(key => [key, readStored(key)]));
  writeStoredJson(PUT_ASIDE_KEY, { ...recordOf(readStoredJson(PUT_ASIDE_KEY)), [owner]: values });
}

function takeBack(owner: string, keys: readonly string[]): void {
  const { [owner]: own, ...others } = recordOf(readStoredJson(PUT_ASIDE_KEY));
  writeStoredJson(PUT_ASIDE_KEY, others);
  for (const key of keys) writeStored(key, textOf(recordOf(own)[key]) || null);
}

const emailOf = (account: string) => account.slice(account.indexOf(' ') + 1);

function openInboxOf(account: string): void {
  const before = readStored(ACCOUNT_KEY);
  writeStored(ACCOUNT_KEY, account);
  // Nobody has signed in since, so a new email is the same person's.
  if (isOwnerKnown()) return;
  const isAnother = before !== null && before !== account;
  const isSomebodyElse = before !== null && emailOf(before) !== emailOf(account);
  if (isAnother) {
    putAside(before, OWN_KEYS);
    takeBack(account, OWN_KEYS);
  }
  if (isSomebodyElse) {
    putAside(emailOf(before), [CHATS_KEY]);
    takeBack(emailOf(account), [CHATS_KEY]);
  }
  ownerIsKnown();
  void useInbox.persist.rehydrate();
  void useDrafts.persist.rehydrate();
  void useHandoffSettings.persist.rehydrate();
  useDrafts.setState({}); // stores what was written before the owner was known
  addStoredChats();
  if (isAnother) useInbox.setState({ ownSince: Date.now() });
}

/**
 * Its `load` resolves once the inbox is that of the signed-in person, and fails while the server does not say who that is. A
 * sign-out ends the page, so one answer is enough.
 */
export const inboxClaim = sharedLoad(async () => {
  const [{ serverOrigin }, { email }] = await Promise.all([window.qv.info(), fetchMyProfile()]);
  if (!email) throw new Error('The server did not say who has signed in.');
  openInboxOf(`${serverOrigin} ${email}`);
});
