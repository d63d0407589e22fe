// On Linux, the library for pseudo-terminals lets child processes inherit our side of each terminal, and Node.js cannot change
// that. A child could type into such a terminal, and would keep it from hanging up if the app is killed.
// See https://github.com/microsoft/node-pty/issues/657
import { closeSync, openSync } from 'node:fs';
import { devNull } from 'node:os';

const handles = new Set<number>();
let nullHandle: number | undefined;

/** Returns a function to call once the handle is closed. */
export function noteTerminalHandle(handle: number): () => void {
  if (process.platform === 'linux') handles.add(handle);
  return () => void handles.delete(handle);
}

/**
 * Returns the `stdio` option for a child process, which replaces each terminal's handle by the null device. Its type has only the
 * first three entries, from which `spawn` derives the types of the child's streams.
 */
export function stdioWithoutTerminals<Streams extends ('pipe' | 'ignore')[]>(...streams: Streams): Streams {
  const stdio = Array.from({ length: Math.max(2, ...handles) + 1 }, (_, i) =>
    handles.has(i) ? (nullHandle ??= openSync(devNull, 'r')) : (streams[i] ?? 'ignore'),
  );
  return stdio as Streams;
}

/** `start` starts a terminal's own program. The library closes our descriptors there, but stops at the first unused number. */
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
