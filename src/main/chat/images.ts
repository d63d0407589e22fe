// The pictures of a turn, in files that exist as long as its process.
import { randomUUID } from 'node:crypto';
import { mkdirSync, rmSync, writeFileSync } from 'node:fs';
import { join } from 'node:path';
import { sentenceOf } from '../../contract/channel.js';
import {
  CHAT_IMAGE_TYPES,
  MAX_CHAT_IMAGE_BYTES,
  MAX_CHAT_IMAGES,
  WRONG_IMAGE_SIZE,
  WRONG_IMAGE_TYPE,
  type ChatImageType,
} from '../../contract/chat.js';
import { recordOf } from '../../contract/values.js';
import { imageTypeOf } from '../../system/image-type.js';

/**
 * Base64 turns every 3 bytes into 4 characters, so a limit of 10 bytes would allow ceil(10 / 3) *
 * 4 = 16 characters.
 */
const MAX_CHAT_IMAGE_BASE64_CHARS = Math.ceil(MAX_CHAT_IMAGE_BYTES / 3) * 4;

const EXTENSIONS: Record<ChatImageType, string> = {
  'image/png': 'png',
  'image/jpeg': 'jpg',
  'image/gif': 'gif',
  'image/webp': 'webp',
};

export interface SavedImages {
  folder: string;
  files: { file: string; type: ChatImageType }[];
}

function decode(image: unknown): { type: ChatImageType; bytes: Buffer } {
  const { type: named, data } = recordOf(image);
  const type = CHAT_IMAGE_TYPES.find(known => known === named);
  if (!type || typeof data !== 'string') throw new Error(WRONG_IMAGE_TYPE);
  // Checked before decoding, so that an oversized text is never turned into bytes.
  if (data.length > MAX_CHAT_IMAGE_BASE64_CHARS) throw new Error(WRONG_IMAGE_SIZE);
  const bytes = Buffer.from(data, 'base64');
  // The exact check: 16 characters can hold 12 bytes, more than a limit of 10. Buffer.from skips
  // invalid characters instead of failing, so a text without valid ones ends up here with no
  // bytes.
  if (bytes.length === 0 || bytes.length > MAX_CHAT_IMAGE_BYTES) throw new Error(WRONG_IMAGE_SIZE);
  // The named type decides the file's extension, so a JPEG sent as image/png is refused.
  if (imageTypeOf(bytes) !== type) throw new Error(WRONG_IMAGE_TYPE);
  return { type, bytes };
}

/** Null when there are none. */
export function saveChatImages(images: unknown, imagesFolder: string, chatId: string): SavedImages | null {
  if (images === undefined || images === null) return null;
  if (!Array.isArray(images) || images.length > MAX_CHAT_IMAGES) throw new Error(`Attach at most ${MAX_CHAT_IMAGES} images.`);
  if (images.length === 0) return null;
  // All images are decoded before the folder is made, so a refused one leaves nothing on disk.
  const decoded = images.map(decode);
  // The random part gives each call its own folder, even within one chat.
  const folder = join(imagesFolder, `${chatId}-${randomUUID()}`);
  try {
    mkdirSync(folder, { recursive: true });
    const files = decoded.map(({ type, bytes }, index) => {
      const file = join(folder, `image-${index + 1}.${EXTENSIONS[type]}`);
      writeFileSync(file, bytes);
      return { file, type };
    });
    return { folder, files };
  } catch (error) {
    // After a failed write the caller gets no folder to remove, so the files written so far are
    // removed here. As removeImages does not throw, the first error reaches the caller.
    removeImages(folder);
    throw error;
  }
}

/** Never fails. What could not be removed is tried again at the next start. */
export function removeImages(folder: string): void {
  try {
    rmSync(folder, { recursive: true, force: true });
  } catch (error) {
    console.warn('[chat] could not clear old chat images', sentenceOf(error));
  }
}
