/** The first bytes of each type's files, as characters. */
const BEGINNINGS = {
  'image/png': /^\x89PNG/,
  'image/jpeg': /^\xff\xd8\xff/,
  'image/gif': /^GIF8/,
  'image/webp': /^RIFF.{4}WEBP/s,
};

export type ImageType = keyof typeof BEGINNINGS;

/** The type of a picture by its bytes alone, since its name or header may be wrong or a lie. Null for anything else. */
export function imageTypeOf(bytes: Uint8Array): ImageType | null {
  const beginning = Buffer.from(bytes.subarray(0, 12)).toString('latin1');
  return (Object.keys(BEGINNINGS) as ImageType[]).find(type => BEGINNINGS[type].test(beginning)) ?? null;
}
