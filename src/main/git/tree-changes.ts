import { splitAtZeros } from './run.js';

/** The mode of a path that does not exist on that side. */
export const NULL_MODE = '000000';

/** A change between two trees, or between a tree and an index. */
export interface TreeChange {
  path: string;
  /** Git's letter, such as "M". */
  status: string;
  oldMode: string;
  newMode: string;
  oldId: string;
  newId: string;
}

/** Reads the output of git commands with `--raw -z --no-renames`. */
export function parseTreeChanges(output: string): TreeChange[] {
  const fields = splitAtZeros(output);
  const changes: TreeChange[] = [];
  for (let at = 0; at + 1 < fields.length; at += 2) {
    const [oldMode = '', newMode = '', oldId = '', newId = '', status = ''] = fields[at]!.slice(1).split(' ');
    changes.push({ path: fields[at + 1]!, status: status.charAt(0), oldMode, newMode, oldId, newId });
  }
  return changes;
}
