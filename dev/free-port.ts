import { randomInt } from 'node:crypto';
import { createServer } from 'node:net';

/**
 * Returns the wanted port if it is free, or else another one. The system never assigns these ports by itself, so it stays free
 * until something is started there.
 */
export const freePort = (wanted = randomInt(20_000, 30_000)): Promise<number> =>
  new Promise(resolve => {
    const probe = createServer().once('error', () => resolve(freePort()));
    probe.listen(wanted, () => probe.close(() => resolve(wanted)));
  });
