import { draftOf, writeDraft } from '../drafts.js';
import type { ContextChip, QueuedMessage } from './records.js';
import { contextDraft, messageDraft } from './thread-drafts.js';

function addTo<T>(key: string, untouched: T, add: (before: T) => T): void {
  const before = (draftOf(key)?.value as T | undefined) ?? untouched;
  writeDraft(key, add(before), untouched);
}

/** Adds the text and the context of follow-ups to the thread's message box, after what is there. */
export function takeBackIntoMessage(chatId: string, items: readonly QueuedMessage[]): void {
  const texts = items.map(({ text }) => text);
  const chips = items
    .flatMap(({ context = [] }) => context)
    .map(({ source, label = '', text }) => ({ id: crypto.randomUUID(), source, label, text }));
  addTo(messageDraft(chatId), '', before => [before.trimEnd(), ...texts].filter(Boolean).join('\n\n'));
  addTo<readonly ContextChip[]>(contextDraft(chatId), [], before => [...before, ...chips]);
}
