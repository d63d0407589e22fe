/** "PAX-4 Seat rules", or the title alone for a task without a key. */
export const taskLabel = ({ key, title }: { key: string | null; title: string }): string => (key ? `${key} ${title}` : title);
