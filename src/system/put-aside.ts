import { renameSync } from 'node:fs';

/** Renames a file that cannot be read, since the user may want it back. Returns the new name. */
export function putAside(file: string): string {
  const aside = `${file}.unreadable-${new Date().toISOString().replaceAll(':', '-')}`;
  renameSync(file, aside);
  return aside;
}
