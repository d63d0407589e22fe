// The connection to v4 production and this device's token belong to whoever was signed in when they were made. Another person who
// signs in later would work under that name. So after each new sign-in they rest until the desktop server has said who it is, and
// go, as at a sign-out, unless it is the same person.
import type { ApiResult } from '../../contract/data.js';
import { recordOf, textOf } from '../../contract/values.js';
import { remembered } from '../../system/remembered.js';
import { within } from '../../system/signal.js';
import type { Settings } from '../settings.js';

/** Says who is signed in, on either server. */
export const PROFILE_PATH = '/settings/api/my-profile';
const ANSWER_LIMIT_MS = 10_000;

/** This setting holds the server and the email of the person whose connections are kept. */
const OWNER_KEY = 'connectionOwner';
/** True from a new sign-in until it is known whose it is, also after a restart. */
const UNCONFIRMED_KEY = 'connectionOwnerUnconfirmed';
/** By who somebody is now: who they were before they changed their email address. Their automations know them by that. */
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
  /** Asks the desktop server. */
  askProfile: () => Promise<ApiResult>;
  /** Ends the connection to v4 and deletes the device's token. */
  forget: () => Promise<void>;
}) {
  /** By its number, the answer to an earlier sign-in is told from one to the latest. */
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
    // Nobody has signed in since, so a new email is the same person's.
    if (isAnother && before) settings.set({ [EARLIER_KEY]: { ...earlier(), [owner]: before } });
    if (isAnother && !isConfirmed()) await forgetAll();
    if (isAnother || !isConfirmed()) settings.set({ [OWNER_KEY]: owner, [UNCONFIRMED_KEY]: undefined });
  }

  /** Passes on the answer to a request for the desktop server's profile, and notes who is signed in. */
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
    // An answer that comes too late for this call still counts for the next one.
    await within(ANSWER_LIMIT_MS, hear(askProfile), null);
    return isConfirmed();
  }
  /** Whoever asks meanwhile shares the answer. */
  const identify = remembered(0, askWhoSignedIn);

  return {
    hear,
    forgetAll,
    /** The callback then does nothing once somebody has signed in anew: a late answer can belong to the session before. */
    forThisSignIn(callback: () => void): () => void {
      const signIn = signIns;
      return () => {
        if (signIn === signIns) callback();
      };
    },
    /** The server and the first known email of the signed-in person; null while the server has not said who it is. */
    person,
    /** Somebody has signed in, perhaps another person than before. */
    signedInAnew(): void {
      signIns++;
      identify.forget();
      settings.set({ [UNCONFIRMED_KEY]: true });
    },
    /**
     * Makes sure that the connections are the signed-in person's: after a new sign-in it asks the desktop server who that is, and
     * ends those of somebody else. False when the server does not say so in time.
     */
    confirm: async (): Promise<boolean> => isConfirmed() || identify(),
  };
}
