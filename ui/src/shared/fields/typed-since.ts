/** What stays in a field once the text that was sent is saved: whoever types the next one already keeps it. */
export const typedSince = (sent: string, now: string): string => (now.startsWith(sent) ? now.slice(sent.length) : now);
