// The keys of drafts in a thread. Without a thread, the draft is for a new one.
const draft = (field: string) => (chatId: string | null | undefined) => `${field} thread ${chatId ?? 'new'}`;

export const messageDraft = draft('message');
export const imagesDraft = draft('images');
export const contextDraft = draft('context');
/** A question in the side chat. That chat ends when its panel is closed, but the draft is kept for the next one. */
export const sideDraft = draft('side question');
/** A follow-up in the queue that the user is editing. */
export const followUpDraft = (chatId: string, itemId: string): string => draft(`follow-up ${itemId}`)(chatId);
/** The answer to an agent's question. */
export const answerDraft = (chatId: string, promptId: string): string => draft(`answer ${promptId}`)(chatId);
