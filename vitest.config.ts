import { defineConfig } from 'vitest/config';

export default defineConfig({
  test: {
    projects: [
      {
        test: {
          name: 'unit',
          include: ['{src,ui,dev}/**/*.test.{ts,tsx}'],
          // Many of them start git or other real programs, which a busy machine slows down many times over.
          testTimeout: 60_000,
          hookTimeout: 60_000,
          expect: { poll: { timeout: 15_000 } },
        },
      },
      {
        test: {
          name: 'app',
          include: ['e2e/**/*.test.ts'],
          setupFiles: ['e2e/no-uncaught.ts'],
          testTimeout: 60_000,
          hookTimeout: 60_000,
          expect: { poll: { timeout: 15_000 } },
          // Each file starts the app with a browser of its own.
          maxWorkers: 3,
          sequence: { groupOrder: 1 }, // after the others
        },
      },
    ],
  },
});
