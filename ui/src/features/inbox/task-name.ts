import { isolated } from '#contract/text.js';

/** "PAX-4 Seat rules", or the title alone for a task without a key. */
export function taskName({ key, title }: { key: string | null; title: string }): string {
  return key ? `${key} ${isolated(title)}` : isolated(title);
}
