import { availableParallelism } from 'node:os';
import { defineConfig } from 'vitest/config';

// Most tests start git, a browser or other real programs, which a busy machine slows down many times over.
const patient = { testTimeout: 240_000, hookTimeout: 240_000, expect: { poll: { timeout: 45_000 } } };
const inTheApp = { ...patient, setupFiles: ['e2e/no-uncaught.ts'] };
/** It takes another road each time, so it searches for faults and is no part of `npm test`. */
const RANDOM_USE = 'e2e/random-use.test.ts';
/** It needs a small file system to fill, which only root can make. */
const FULL_DISK = 'e2e/full-disk.test.ts';

export default defineConfig({
  test: {
    projects: [
      {
        test: {
          ...patient,
          name: 'unit',
          include: ['{src,ui,dev}/**/*.test.{ts,tsx}'],
          setupFiles: ['dev/patient-page-tests.ts'],
        },
      },
      {
        test: {
          ...inTheApp,
          name: 'app',
          include: ['e2e/**/*.test.ts'],
          exclude: [FULL_DISK, RANDOM_USE],
          // Each file starts the app with a browser of its own.
          maxWorkers: Math.min(4, Math.ceil(availableParallelism() / 2)),
          sequence: { groupOrder: 1 }, // after the others
        },
      },
      { test: { ...inTheApp, name: 'random', include: [RANDOM_USE] } },
      { test: { ...inTheApp, name: 'disk', include: [FULL_DISK] } },
    ],
  },
});
