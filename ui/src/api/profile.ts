import { SOURCE_DESKTOP } from '#contract/data.js';
import { anyText, record, textOrNull } from './readers.js';
import { apiRecord } from './request.js';

/** The signed-in person. Servers spell the name in one way or the other. */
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

/** First and last name, else the e-mail, else nothing. */
export const fullNameOf = (p: Profile): string =>
  [p.firstName || p.name, p.lastName || p.last_name].filter(Boolean).join(' ') || p.email || '';
