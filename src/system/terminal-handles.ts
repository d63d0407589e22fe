// On Linux the library for pseudo-terminals leaves our side of each one open across an exec, and Node.js cannot change that.
// A child that inherits it could type into that terminal, and would keep it from hanging up when the app is killed.
// See https://github.com/microsoft/node-pty/issues/657
import { closeSync, openSync } from 'node:fs';
import { devNull } from 'node:os';

const handles = new Set<number>();
let nullHandle: number | undefined;

/** Call what it answers once the handle is closed. */
export function noteTerminalHandle(handle: number): () => void {
  if (process.platform === 'linux') handles.add(handle);
  return () => void handles.delete(handle);
}

/**
 * The `stdio` option for every child process: in the child, the null device takes the place of each terminal's handle.
 * The type names only the first three entries, from which `spawn` tells the child's streams.
 */
export function stdioWithoutTerminals<Streams extends ('pipe' | 'ignore')[]>(...streams: Streams): Streams {
  const stdio = Array.from({ length: Math.max(2, ...handles) + 1 }, (_, i) =>
    handles.has(i) ? (nullHandle ??= openSync(devNull, 'r')) : (streams[i] ?? 'ignore'),
  );
  return stdio as Streams;
}

/** For a terminal's own program the library closes our descriptors, but it stops at the first number that is not in use. */
export function withoutDescriptorGaps<T>(start: () => T): T {
  const highest = Math.max(-1, ...handles);
  const fillers: number[] = [];
  try {
    while ((fillers.at(-1) ?? -1) < highest) fillers.push(openSync(devNull, 'r'));
    return start();
  } finally {
    for (const filler of fillers) closeSync(filler);
  }
}
