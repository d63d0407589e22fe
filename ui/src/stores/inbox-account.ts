import { fetchMyProfile } from '../api/profile.js';
import { sharedLoad } from '../api/shared-load.js';
import { addStoredChats } from './chat/home-chat.js';
import { addStoredDrafts } from './drafts.js';
import { useHandoffSettings } from './handoff-settings.js';
import { useInbox } from './inbox.js';
import { takeOver } from './own-values.js';

/**
 * `load` resolves once the inbox, the drafts and the chats are those of the signed-in user. It fails while the server does not
 * say who that is. One answer is enough, since a sign-out ends the page.
 */
export const inboxClaim = sharedLoad(async () => {
  const [{ serverOrigin }, { email }] = await Promise.all([window.qv.info(), fetchMyProfile()]);
  if (!email) throw new Error('The server did not say who has signed in.');
  const change = takeOver(`${serverOrigin} ${email}`);
  if (change === 'nothing') return;
  void useInbox.persist.rehydrate();
  void useHandoffSettings.persist.rehydrate();
  addStoredDrafts();
  addStoredChats();
  if (change === 'another person') useInbox.setState({ ownSince: Date.now() });
});
