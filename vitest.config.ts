import { availableParallelism } from 'node:os';
import { defineConfig } from 'vitest/config';
import { BaseSequencer, type TestSpecification } from 'vitest/node';

// Vitest keeps the user's own value, and React's build for production has nothing for tests.
process.env['NODE_ENV'] = 'test';

// Most tests start git, a browser or other real programs, which are many times slower on a busy machine.
const patient = { testTimeout: 240_000, hookTimeout: 240_000, expect: { poll: { timeout: 45_000 } } };
const inTheApp = { ...patient, setupFiles: ['e2e/no-uncaught.ts'] };
/** It does something else each time, to search for faults, and is not part of `npm test`. */
const RANDOM_USE = 'e2e/random-use.test.ts';
/** It needs a small file system to fill, which only root can create. */
const FULL_DISK = 'e2e/full-disk.test.ts';

/** Vitest expects small files to be quick. These take a minute or so, and would run last, with nothing beside them. */
const SLOW_FILES = /\/(checkpoints|changes|real-tools|survival|days-work|accessibility|automations)\.test\.ts$/;

class SlowFilesFirst extends BaseSequencer {
  override async sort(files: TestSpecification[]): Promise<TestSpecification[]> {
    const isSlow = ({ moduleId }: TestSpecification) => Number(SLOW_FILES.test(moduleId));
    const stageOf = ({ project }: TestSpecification) => project.config.sequence.groupOrder;
    return (await super.sort(files)).toSorted((a, b) => stageOf(a) - stageOf(b) || isSlow(b) - isSlow(a));
  }
}

export default defineConfig({
  test: {
    sequence: { sequencer: SlowFilesFirst },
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
          // Each file starts the app with its own browser.
          maxWorkers: Math.min(5, Math.ceil(availableParallelism() * 0.6)),
          sequence: { groupOrder: 1 }, // after the others
        },
      },
      { test: { ...inTheApp, name: 'random', include: [RANDOM_USE] } },
      { test: { ...inTheApp, name: 'disk', include: [FULL_DISK] } },
    ],
  },
});
