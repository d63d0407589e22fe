/** What the files of each type begin with, a character for a byte. */
const BEGINNINGS = {
  'image/png': /^\x89PNG/,
  'image/jpeg': /^\xff\xd8\xff/,
  'image/gif': /^GIF8/,
  'image/webp': /^RIFF.{4}WEBP/s,
};

export type ImageType = keyof typeof BEGINNINGS;

/** By the bytes alone: whatever else says what a file is may be wrong, or a lie. Null for anything but such a picture. */
export function imageTypeOf(bytes: Uint8Array): ImageType | null {
  const beginning = Buffer.from(bytes.subarray(0, 12)).toString('latin1');
  return (Object.keys(BEGINNINGS) as ImageType[]).find(type => BEGINNINGS[type].test(beginning)) ?? null;
}
