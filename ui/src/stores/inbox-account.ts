// The inbox and the drafts belong to one person on one server. When somebody else signs in on this computer, they are put aside
// until their owner comes back.
import { recordOf, textOf } from '#contract/values.js';
import { fetchMyProfile } from '../api/profile.js';
import { sharedLoad } from '../api/shared-load.js';
import { useDrafts } from './drafts.js';
import { useInbox } from './inbox.js';
import { isOwnerKnown, ownerIsKnown } from './own-values.js';
import { readStored, readStoredJson, writeStored, writeStoredJson } from './stored-values.js';

const ACCOUNT_KEY = 'qv.inbox.account';
/** By account, the values of OWN_KEYS for everybody but the signed-in person. */
const PUT_ASIDE_KEY = 'qv.inbox.others';
/** The drafts, the rows, and the snapshots and lists by which the polls recognise what is new. */
const OWN_KEYS = [
  'qv.drafts',
  'qv.inbox.v2',
  'qv.inbox.tasks',
  'qv.inbox.ownChanges',
  'qv.inbox.wiki',
  'qv.handoff.seen',
  'qv.handoff.seen.v4',
  'qv.handoff.merged',
];

function openInboxOf(account: string): void {
  const before = readStored(ACCOUNT_KEY);
  const isAnother = before !== null && before !== account;
  const wasKnown = isOwnerKnown();
  if (wasKnown && before === account) return;
  if (isAnother) {
    const { [account]: own, ...others } = recordOf(readStoredJson(PUT_ASIDE_KEY));
    const putAside = { ...others, [before]: Object.fromEntries(OWN_KEYS.map(key => [key, readStored(key)])) };
    writeStoredJson(PUT_ASIDE_KEY, putAside);
    if (wasKnown) useDrafts.setState({ drafts: {} }); // they were taken for this person's
    for (const key of OWN_KEYS) writeStored(key, textOf(recordOf(own)[key]) || null);
  }
  writeStored(ACCOUNT_KEY, account);
  ownerIsKnown();
  void useInbox.persist.rehydrate();
  void useDrafts.persist.rehydrate();
  useDrafts.setState({}); // stores what was written before the owner was known
  if (isAnother) useInbox.setState({ ownSince: Date.now() });
}

/**
 * Its `load` resolves once the inbox is that of the signed-in person, and fails while the server does not say who that is. A
 * sign-out ends the page, so one answer is enough.
 */
export const inboxClaim = sharedLoad(async () => {
  const [{ serverOrigin }, { email }] = await Promise.all([window.qv.info(), fetchMyProfile()]);
  openInboxOf(`${serverOrigin} ${email}`);
});
