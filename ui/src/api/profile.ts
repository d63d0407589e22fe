import { SOURCE_DESKTOP } from '#contract/data.js';
import { anyText, record, textOrNull } from './readers.js';
import { apiGet, dueRecord } from './request.js';

/** The signed-in person. Servers spell the name in one way or the other. */
export interface Profile {
  firstName?: string;
  lastName?: string;
  name?: string;
  last_name?: string;
  email?: string;
  theme_color?: string | null;
}

const readProfile = record<Required<Profile>>({
  firstName: anyText,
  lastName: anyText,
  name: anyText,
  last_name: anyText,
  email: anyText,
  theme_color: textOrNull,
});

export const fetchMyProfile = async (): Promise<Profile> =>
  readProfile(dueRecord(await apiGet('/settings/api/my-profile', SOURCE_DESKTOP)));

/** First and last name, else the e-mail, else nothing. */
export const fullNameOf = (p: Profile): string =>
  [p.firstName || p.name, p.lastName || p.last_name].filter(Boolean).join(' ') || p.email || '';
