// What the user has picked on other screens for the next message of the open thread on Home.
import { draftOf, useDraft, writeDraft } from '../drafts.js';
import { useHomeChat } from './home-chat.js';
import type { ContextChip } from './records.js';
import { contextDraft } from './thread-drafts.js';

const NONE: readonly ContextChip[] = [];

/** In the order in which they were added. Their number and length are limited only when the message is sent. */
export const useContextChips = () => useDraft(contextDraft(useHomeChat(({ activeId }) => activeId)), NONE);

export const contextChips = (): readonly ContextChip[] =>
  (draftOf(contextDraft(useHomeChat.getState().activeId))?.value as readonly ContextChip[] | undefined) ?? NONE;

export function addContextChip(chip: Omit<ContextChip, 'id'>): void {
  const added = { ...chip, id: crypto.randomUUID() };
  writeDraft(contextDraft(useHomeChat.getState().activeId), [...contextChips(), added], NONE);
}
