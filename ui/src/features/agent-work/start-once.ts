const underWay = new Set<string>();

/** Ignores a start while one with the same key is under way: a double click would put two agents into one worktree. */
export async function startOnce(key: string, start: () => Promise<void>): Promise<void> {
  if (underWay.has(key)) return;
  underWay.add(key);
  try {
    await start();
  } finally {
    underWay.delete(key);
  }
}
