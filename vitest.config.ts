import { availableParallelism } from 'node:os';
import { defineConfig } from 'vitest/config';
import { BaseSequencer, type TestSpecification } from 'vitest/node';

// Most tests start git, a browser or other real programs, which a busy machine slows down many times over.
const patient = { testTimeout: 240_000, hookTimeout: 240_000, expect: { poll: { timeout: 45_000 } } };
const inTheApp = { ...patient, setupFiles: ['e2e/no-uncaught.ts'] };
/** It takes another road each time, so it searches for faults and is no part of `npm test`. */
const RANDOM_USE = 'e2e/random-use.test.ts';
/** It needs a small file system to fill, which only root can make. */
const FULL_DISK = 'e2e/full-disk.test.ts';

/** Vitest takes a small file for a quick one. These take a minute or so, and would run on alone at the end of their stage. */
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
          // Each file starts the app with a browser of its own.
          maxWorkers: Math.min(5, Math.ceil(availableParallelism() * 0.6)),
          sequence: { groupOrder: 1 }, // after the others
        },
      },
      { test: { ...inTheApp, name: 'random', include: [RANDOM_USE] } },
      { test: { ...inTheApp, name: 'disk', include: [FULL_DISK] } },
    ],
  },
});
