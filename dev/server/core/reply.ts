import type { OutgoingHttpHeaders, ServerResponse } from 'node:http';

/** How an answer ends. All but `whole` are for the rules of a test. */
type Ending = 'whole' | 'cut' | 'drop' | 'hang';

/** An answer as it is sent. A route returns one itself only if the answer is not JSON. */
export class Reply {
  constructor(
    readonly status: number,
    readonly headers: OutgoingHttpHeaders = {},
    readonly body: string | Buffer = '',
    readonly ending: Ending = 'whole',
  ) {}
}

export const json = (status: number, value: unknown) =>
  new Reply(status, { 'content-type': 'application/json; charset=utf-8' }, JSON.stringify(value));

export const failure = (status: number, error: unknown, action?: string) => json(status, { success: false, error, action });

export const redirect = (location: string, cookies: string[] = []) => new Reply(302, { location, 'set-cookie': cookies });

export const html = (text: string) => new Reply(200, { 'content-type': 'text/html; charset=utf-8' }, text);

export function send(response: ServerResponse, { status, headers, body, ending }: Reply): void {
  if (ending === 'hang') return;
  if (ending === 'drop') {
    response.destroy();
    return;
  }
  const bytes = Buffer.from(body);
  // Asked for by a route that hides the size of a file.
  const sized = headers['transfer-encoding'] === undefined;
  response.writeHead(status, sized ? { 'content-length': bytes.length, ...headers } : headers);
  if (ending === 'whole') response.end(bytes);
  else response.write(bytes.subarray(0, bytes.length / 2), () => response.destroy());
}
