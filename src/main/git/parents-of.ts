/** The folders above a path from git, outermost first: "a" and "a/b" for "a/b/c". */
export const parentsOf = (path: string): string[] => [...path.matchAll(/\//g)].map(slash => path.slice(0, slash.index));
