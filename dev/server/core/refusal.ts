/** Thrown by a route to refuse a call, with a status and a sentence for the caller. */
export class Refusal extends Error {
  constructor(
    readonly status: number,
    message: string,
    /** The missing right, which is sent beside the code FORBIDDEN. */
    readonly action?: string,
  ) {
    super(message);
  }
}
