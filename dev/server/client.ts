import type { StandIn } from './stand-in.js';

/** The answer to a call: the content of `data`, or all fields of a flat answer. */
interface Answer<T> {
  status: number;
  data: T;
  /** "" after a success. */
  error: string;
  headers: Headers;
}

export interface Client {
  /** What a signed-in caller sends with each request: cookies and the CSRF token. */
  headers: Record<string, string>;
  get<T>(path: string): Promise<Answer<T>>;
  post<T>(path: string, body?: object): Promise<Answer<T>>;
  put<T>(path: string, body?: object): Promise<Answer<T>>;
  patch<T>(path: string, body?: object): Promise<Answer<T>>;
  del<T>(path: string): Promise<Answer<T>>;
}

/** Signs a person in through the login form, for tests and for changes "by somebody else". */
export async function signIn({ url }: Pick<StandIn, 'url'>, email = 'ann.lee@quorvel.test'): Promise<Client> {
  const login = await fetch(`${url}/login`, {
    method: 'POST',
    body: new URLSearchParams({ email, password: 'any' }),
    redirect: 'manual',
  });
  const cookies = login.headers.getSetCookie().map(line => line.split(';')[0] ?? '');
  if (login.status !== 302) throw new Error(`${email} cannot sign in at ${url}.`);
  const token = cookies.find(pair => pair.startsWith('csrfToken='))?.slice('csrfToken='.length) ?? '';
  const headers = { cookie: cookies.join('; '), 'x-csrf-token': decodeURIComponent(token) };

  const call =
    (method: string) =>
    async <T>(path: string, body?: object): Promise<Answer<T>> => {
      const response = await fetch(url + path, {
        method,
        headers: body ? { ...headers, 'content-type': 'application/json' } : headers,
        body: body ? JSON.stringify(body) : null,
        redirect: 'manual',
      });
      const text = await response.text();
      const answer = (text ? JSON.parse(text) : { success: response.ok }) as { data?: T; error?: string };
      return {
        status: response.status,
        data: ('data' in answer ? answer.data : answer) as T,
        error: answer.error ?? '',
        headers: response.headers,
      };
    };
  return { headers, get: call('GET'), post: call('POST'), put: call('PUT'), patch: call('PATCH'), del: call('DELETE') };
}
