import { renameSync } from 'node:fs';

/** Gives a file that cannot be read another name, since the user may want it back. Answers that name. */
export function putAside(file: string): string {
  const aside = `${file}.unreadable-${new Date().toISOString().replaceAll(':', '-')}`;
  renameSync(file, aside);
  return aside;
}
