import { SOURCE_DESKTOP } from '#contract/data.js';
import { apiGet } from './request.js';

/** The signed-in person. Servers spell the name in one way or the other. */
export interface Profile {
  firstName?: string;
  lastName?: string;
  name?: string;
  last_name?: string;
  email?: string;
  theme_color?: string | null;
}

export const fetchMyProfile = () => apiGet<Profile>('/settings/api/my-profile', undefined, SOURCE_DESKTOP);

/** First and last name, else the e-mail, else nothing. */
export const fullNameOf = (p: Profile): string =>
  [p.firstName ?? p.name, p.lastName ?? p.last_name].filter(Boolean).join(' ') || p.email || '';
