// What is sent with a message: images, and the context that the user has picked on other screens.
import { useState } from 'react';
import { create } from 'zustand';
import {
  CHAT_IMAGE_TYPES,
  MAX_CHAT_IMAGES,
  MAX_CHAT_IMAGE_BYTES,
  MAX_CONTEXT_CHARS,
  MAX_CONTEXT_ITEMS,
  MAX_CONTEXT_LABEL_CHARS,
  WRONG_IMAGE_SIZE,
  WRONG_IMAGE_TYPE,
  type ChatContext,
  type ChatImage,
  type ChatImageType,
} from '#contract/chat.js';
import { cut } from '#contract/text.js';
import { sentenceOf } from '../../../api/sentence.js';
import { toast } from '../../../kit/toaster.js';
import type { ContextChip } from '../../../stores/chat/records.js';
import { imagesDraft } from '../../../stores/chat/thread-drafts.js';
import { useDraft } from '../../../stores/drafts.js';

export interface AttachedImage extends ChatImage {
  id: string;
  name: string;
  /** The data URL, for the thumbnail. */
  url: string;
}

/** Why the file cannot be attached if there are `count` others already. */
function checkImageFile({ type, size }: File, count: number): string | null {
  if (!CHAT_IMAGE_TYPES.includes(type as ChatImageType)) return WRONG_IMAGE_TYPE;
  if (count >= MAX_CHAT_IMAGES) return `Attach at most ${MAX_CHAT_IMAGES} images.`;
  return size === 0 || size > MAX_CHAT_IMAGE_BYTES ? WRONG_IMAGE_SIZE : null;
}

function readImageFile(file: File): Promise<AttachedImage> {
  return new Promise((resolve, reject) => {
    const reader = new FileReader();
    reader.addEventListener('error', () => reject(new Error('Could not read the image.')));
    reader.addEventListener('load', () => {
      const url = reader.result as string;
      const data = url.slice(url.indexOf(',') + 1);
      resolve({ id: crypto.randomUUID(), name: file.name || 'image', type: file.type as ChatImageType, data, url });
    });
    reader.readAsDataURL(file);
  });
}

/** Empty if the clipboard also contains plain text, since a spreadsheet also offers its cells as a picture. */
export const clipboardImages = (clipboard: DataTransfer): File[] =>
  clipboard.types.includes('text/plain') ? [] : [...clipboard.files].filter(file => file.type.startsWith('image/'));

export const toRequestImages = (images: readonly AttachedImage[]): ChatImage[] | undefined =>
  images.length > 0 ? images.map(({ type, data }) => ({ type, data })) : undefined;

/** By id. They are too large to be stored as drafts, so they are lost when the page ends. */
const useReadImages = create<Record<string, AttachedImage>>(() => ({}));

/** Call this for images that were sent or removed. Otherwise every picture of a long day would stay in memory. */
function forgetImages(gone: readonly string[]): void {
  const kept = Object.entries(useReadImages.getState()).filter(([id]) => !gone.includes(id));
  useReadImages.setState(Object.fromEntries(kept), true);
}

type ListedImage = Pick<AttachedImage, 'id' | 'name'>;
const NO_IMAGES: readonly ListedImage[] = [];

/** The images of a thread's next message. */
export function useAttachedImages(chatId: string | undefined) {
  const [listed, setListed] = useDraft(imagesDraft(chatId), NO_IMAGES);
  const kept = useReadImages();
  const images = listed.flatMap(({ id }) => kept[id] ?? []);
  const [reads, setReads] = useState(0);

  async function add(files: readonly File[]) {
    const accepted: File[] = [];
    for (const file of files) {
      const problem = checkImageFile(file, listed.length + accepted.length);
      if (problem) toast.error(problem);
      else accepted.push(file);
    }
    setReads(count => count + 1);
    try {
      const read = await Promise.all(accepted.map(readImageFile));
      useReadImages.setState(Object.fromEntries(read.map(image => [image.id, image])));
      setListed(before => [...before, ...read.map(({ id, name }) => ({ id, name }))].slice(0, MAX_CHAT_IMAGES));
    } catch (error) {
      toast.error(sentenceOf(error));
    } finally {
      setReads(count => count - 1);
    }
  }

  return {
    images,
    /** Images that were attached before the app was started or the page was reloaded. */
    lost: listed.filter(({ id }) => !kept[id]),
    reading: reads > 0,
    add: (files: readonly File[]) => void add(files),
    remove(id: string) {
      setListed(before => before.filter(image => image.id !== id));
      forgetImages([id]);
    },
    clear() {
      setListed(NO_IMAGES);
      forgetImages(listed.map(({ id }) => id));
    },
  };
}

export function checkContextChips(chips: readonly ContextChip[]): { problem?: string; context?: ChatContext[] } {
  if (chips.length === 0) return {};
  if (chips.length > MAX_CONTEXT_ITEMS)
    return { problem: `Attach at most ${MAX_CONTEXT_ITEMS} context items. Remove some first.` };
  if (chips.reduce((sum, chip) => sum + chip.text.length, 0) > MAX_CONTEXT_CHARS)
    return { problem: `Context items can hold at most ${MAX_CONTEXT_CHARS} characters together. Remove some first.` };
  return { context: chips.map(({ source, label, text }) => ({ source, label: cut(label, MAX_CONTEXT_LABEL_CHARS), text })) };
}
