import type { Source } from './source.js';

/**
 * Where a person's photo is, for the source of an image and nothing else: the value may be any address.
 * A bare file name is served by the app, with the session of that server.
 */
export function photoUrl(value: string | null | undefined, source: Source): string | undefined {
  const photo = (value ?? '').trim();
  if (/^(https?|data|app):/i.test(photo)) return photo;
  if (!/^[A-Za-z0-9._-]{1,200}$/.test(photo)) return undefined;
  return `/photo?file=${encodeURIComponent(photo)}&source=${source}`;
}
