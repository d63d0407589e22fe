// What other screens have picked for the next message of the thread that is open on Home.
import { draftOf, useDraft, writeDraft } from '../drafts.js';
import { useHomeChat } from './home-chat.js';
import type { ContextChip } from './records.js';
import { contextDraft } from './thread-drafts.js';

const NONE: readonly ContextChip[] = [];

/** In the order in which they were added. The limits on their number and length count only when the message is sent. */
export const useContextChips = () => useDraft(contextDraft(useHomeChat(({ activeId }) => activeId)), NONE);

export const contextChips = (): readonly ContextChip[] =>
  (draftOf(contextDraft(useHomeChat.getState().activeId))?.value as readonly ContextChip[] | undefined) ?? NONE;

export function addContextChip(chip: Omit<ContextChip, 'id'>): void {
  const added = { ...chip, id: crypto.randomUUID() };
  writeDraft(contextDraft(useHomeChat.getState().activeId), [...contextChips(), added], NONE);
}
