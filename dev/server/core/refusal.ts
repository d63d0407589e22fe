/** Thrown by a route to turn a call down: a status and one sentence for the caller. */
export class Refusal extends Error {
  constructor(
    readonly status: number,
    message: string,
    /** The right that is missing, beside the code FORBIDDEN. */
    readonly action?: string,
  ) {
    super(message);
  }
}
