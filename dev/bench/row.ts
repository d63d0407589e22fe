export interface BenchRow {
  name: string;
  unit: string;
  app: number;
  /** The same without the app, measured in the same run. */
  bare?: number;
  /** What the app may take at most or has to reach, alone or beyond the bare part. */
  limit: { most: number } | { least: number } | { more: number };
}

export function isWithin({ app, bare = 0, limit }: BenchRow): boolean {
  if ('least' in limit) return app >= limit.least;
  return 'most' in limit ? app <= limit.most : app - bare <= limit.more;
}

export const limitText = ({ limit }: BenchRow): string =>
  'least' in limit ? `at least ${limit.least}` : 'most' in limit ? `at most ${limit.most}` : `at most ${limit.more} more`;

/** 0.5 is the median. */
export const quantile = (values: number[], q = 0.5): number =>
  values.toSorted((a, b) => a - b)[Math.min(Math.floor(values.length * q), values.length - 1)]!;
