/** What to leave in a field after its text was sent and saved: only what the user has typed since. */
export const typedSince = (sent: string, now: string): string => (now.startsWith(sent) ? now.slice(sent.length) : now);
