// An agent that is only told of a failure repeats everything, and creates a second task or sends a second e-mail.
import { isAnswerLost, MAY_BE_DONE } from '../../contract/answers.js';
import { ServerError, type ServerRequest, type ToolClient } from './client.js';

type Run = (input: Record<string, unknown>, client: ToolClient) => Promise<unknown>;

/** Adds `MAY_BE_DONE` to a server's error if the tool has written something before, or if no answer came to a write. */
export function tellingWhatWasDone(run: Run): Run {
  return async (input, client) => {
    let mayBeDone = false;
    const noting = async <Answer>({ method = 'GET' }: ServerRequest, answer: Promise<Answer>): Promise<Answer> => {
      const isWrite = method !== 'GET';
      try {
        const came = await answer;
        mayBeDone ||= isWrite;
        return came;
      } catch (e) {
        mayBeDone ||= isWrite && e instanceof ServerError && isAnswerLost(e);
        throw e;
      }
    };
    const noted: ToolClient = {
      ...client,
      api: request => noting(request, client.api(request)),
      call: request => noting(request, client.call(request)),
      lab: request => noting(request, client.lab(request)),
    };
    try {
      return await run(input, noted);
    } catch (e) {
      if (mayBeDone && e instanceof ServerError) e.message += ` ${MAY_BE_DONE}`;
      throw e;
    }
  };
}
