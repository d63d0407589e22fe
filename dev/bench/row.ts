export interface BenchRow {
  name: string;
  unit: string;
  app: number;
  /** The same without the app, measured in the same run. */
  bare?: number;
  /** Wherever there is a bare part, the limit refers to it, so that it holds on any machine. */
  limit: { most: number } | { least: number } | { more: number } | { mostTimes: number } | { leastTimes: number };
}

export function isWithin({ app, bare = 0, limit }: BenchRow): boolean {
  if ('most' in limit) return app <= limit.most;
  if ('least' in limit) return app >= limit.least;
  if ('more' in limit) return app - bare <= limit.more;
  return 'mostTimes' in limit ? app <= bare * limit.mostTimes : app >= bare * limit.leastTimes;
}

export function limitText({ limit }: BenchRow): string {
  if ('most' in limit) return `at most ${limit.most}`;
  if ('least' in limit) return `at least ${limit.least}`;
  if ('more' in limit) return `at most ${limit.more} more`;
  return 'mostTimes' in limit ? `at most ${limit.mostTimes} times` : `at least ${Number(limit.leastTimes.toFixed(2))} times`;
}

/** 0.5 is the median. */
export const quantile = (values: number[], q = 0.5): number =>
  values.toSorted((a, b) => a - b)[Math.min(Math.floor(values.length * q), values.length - 1)]!;
