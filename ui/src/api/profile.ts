import { SOURCE_DESKTOP } from '#contract/data.js';
import { anyText, record, textOrNull } from './readers.js';
import { apiRecord } from './request.js';

/** The signed-in user. The servers use different names for the same fields. */
const readProfile = record({
  firstName: anyText,
  lastName: anyText,
  name: anyText,
  last_name: anyText,
  email: anyText,
  theme_color: textOrNull,
});
export type Profile = ReturnType<typeof readProfile>;

export const fetchMyProfile = async (): Promise<Profile> =>
  readProfile(await apiRecord('/settings/api/my-profile', SOURCE_DESKTOP));

/** The first and last name, else the e-mail address, else the empty text. */
export const fullNameOf = (p: Profile): string =>
  [p.firstName || p.name, p.lastName || p.last_name].filter(Boolean).join(' ') || p.email || '';
