/** Like `Promise.all` over a `map`, but with a limit on the conversions that run at the same time. */
export async function mapLimit<T, R>(items: T[], limit: number, convert: (item: T) => Promise<R>): Promise<R[]> {
  const results: R[] = [];
  const waiting = items.entries(); // shared, so that each item goes to one worker
  const worker = async () => {
    for (const [at, item] of waiting) results[at] = await convert(item);
  };
  await Promise.all(Array.from({ length: limit }, worker));
  return results;
}
