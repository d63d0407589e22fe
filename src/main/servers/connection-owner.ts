// The connection to v4 production and this device's token belong to the user who was signed in when they were made. Another user
// must not work under that name. So after each new sign-in they are not used until the desktop server has said who has signed in.
// They are deleted if that is somebody else.
import type { ApiResult } from '../../contract/data.js';
import { recordOf, textOf } from '../../contract/values.js';
import { remembered } from '../../system/remembered.js';
import { within } from '../../system/signal.js';
import type { Settings } from '../settings.js';

/** The path that returns the signed-in user, on both servers. */
export const PROFILE_PATH = '/settings/api/my-profile';
const ANSWER_LIMIT_MS = 10_000;

/** The setting with the server and the email of the user whose connections are kept. */
const OWNER_KEY = 'connectionOwner';
/** True from a new sign-in until the user is known, even after a restart. */
const UNCONFIRMED_KEY = 'connectionOwnerUnconfirmed';
/** For users whose email address has changed: maps each later one to the first, under which their automations are stored. */
const EARLIER_KEY = 'connectionOwnerEarlier';

export type ConnectionOwner = ReturnType<typeof createConnectionOwner>;

export function createConnectionOwner({
  settings,
  serverOrigin,
  askProfile,
  forget,
}: {
  settings: Settings;
  serverOrigin: () => string;
  /** Asks the desktop server for the user's profile. */
  askProfile: () => Promise<ApiResult>;
  /** Ends the connection to v4 and deletes the device's token. */
  forget: () => Promise<void>;
}) {
  /** The number of sign-ins, by which the answer to a request of an earlier one is recognised. */
  let signIns = 0;

  const isConfirmed = () => settings.get(UNCONFIRMED_KEY) !== true;
  const earlier = () => recordOf(settings.get(EARLIER_KEY));

  function person(): string | null {
    const owner = textOf(settings.get(OWNER_KEY));
    return (isConfirmed() && (textOf(earlier()[owner]) || owner)) || null;
  }

  async function forgetAll(): Promise<void> {
    settings.set({ [OWNER_KEY]: undefined });
    await forget().catch(e => console.warn('[session] the last connections could not be removed whole', e));
  }

  async function note(owner: string): Promise<void> {
    const isAnother = settings.get(OWNER_KEY) !== owner;
    const before = person();
    // Nobody has signed in since then, so this is the same user with a new email.
    if (isAnother && before) settings.set({ [EARLIER_KEY]: { ...earlier(), [owner]: before } });
    if (isAnother && !isConfirmed()) await forgetAll();
    if (isAnother || !isConfirmed()) settings.set({ [OWNER_KEY]: owner, [UNCONFIRMED_KEY]: undefined });
  }

  /** Returns the answer to a request for the desktop server's profile, and stores who is signed in. */
  async function hear(request: () => Promise<ApiResult>): Promise<ApiResult> {
    const [signIn, origin] = [signIns, serverOrigin()];
    const answer = await request();
    const email = answer.ok && textOf(recordOf(recordOf(answer.data)['data'])['email']);
    if (email && signIn === signIns) await note(`${origin} ${email}`);
    return answer;
  }

  async function askWhoSignedIn(): Promise<boolean> {
    if (settings.get(OWNER_KEY) === undefined) {
      await forgetAll();
      settings.set({ [UNCONFIRMED_KEY]: undefined });
      return true;
    }
    // If the answer is too late for this call, it still counts for the next one.
    await within(ANSWER_LIMIT_MS, hear(askProfile), null);
    return isConfirmed();
  }
  /** Calls at the same time share one request. */
  const identify = remembered(0, askWhoSignedIn);

  return {
    hear,
    forgetAll,
    /** Returns a function that does nothing after a new sign-in: a late answer may belong to the session before. */
    forThisSignIn(callback: () => void): () => void {
      const signIn = signIns;
      return () => {
        if (signIn === signIns) callback();
      };
    },
    /** The server and the first known email of the signed-in user; null while the server has not said who it is. */
    person,
    /** Call this after each sign-in, since it may be that of another user. */
    signedInAnew(): void {
      signIns++;
      identify.forget();
      settings.set({ [UNCONFIRMED_KEY]: true });
    },
    /**
     * Makes sure that the connections belong to the signed-in user. After a new sign-in, it asks the desktop server who that is,
     * and ends the connections of another user. False if the server does not answer in time.
     */
    confirm: async (): Promise<boolean> => isConfirmed() || identify(),
  };
}
