import type { Source } from './source.js';

/**
 * The address of a person's photo, for use only as the source of an image, since `value` may be any address. The app serves
 * photos with a plain file name, using the session on that server.
 */
export function photoUrl(value: string | null | undefined, source: Source): string | undefined {
  const photo = (value ?? '').trim();
  if (/^(https?|data|app):/i.test(photo)) return photo;
  if (!/^[A-Za-z0-9._-]{1,200}$/.test(photo)) return undefined;
  return `/photo?file=${encodeURIComponent(photo)}&source=${source}`;
}
