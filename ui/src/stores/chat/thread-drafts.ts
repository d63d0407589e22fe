// The keys of what is being written in a thread. No thread is the one that the next message begins.
const draft = (field: string) => (chatId: string | null | undefined) => `${field} thread ${chatId ?? 'new'}`;

export const messageDraft = draft('message');
export const imagesDraft = draft('images');
export const contextDraft = draft('context');
/** A question on the side. The side chat ends with its panel, and the half-written question waits for the next one. */
export const sideDraft = draft('side question');
/** A follow-up in the queue that the user changes. */
export const followUpDraft = (chatId: string, itemId: string): string => draft(`follow-up ${itemId}`)(chatId);
/** The answer to an agent's question. */
export const answerDraft = (chatId: string, promptId: string): string => draft(`answer ${promptId}`)(chatId);
