let running = 0;

/** How many operations are still running that end with the app. The user is asked before a quit stops them. */
export const unfinishedWork = (): number => running;

/** For an operation that may take long, such as a commit with a slow hook or the upload of a large file. */
export const countedUntilDone =
  <Args extends unknown[], Answer>(operation: (...args: Args) => Promise<Answer>) =>
  async (...args: Args): Promise<Answer> => {
    running++;
    try {
      return await operation(...args);
    } finally {
      running--;
    }
  };
