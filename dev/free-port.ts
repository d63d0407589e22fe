import { randomInt } from 'node:crypto';
import { createServer } from 'node:net';

/**
 * The wanted port when it is free, else another one. The system hands out none of these by itself, so nobody takes the port before
 * something is started there.
 */
export const freePort = (wanted = randomInt(20_000, 30_000)): Promise<number> =>
  new Promise(resolve => {
    const probe = createServer().once('error', () => resolve(freePort()));
    probe.listen(wanted, () => probe.close(() => resolve(wanted)));
  });
