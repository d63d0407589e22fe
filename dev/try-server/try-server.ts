// Reads everything from the project servers that the app reads, with the sign-in of an installed app. It never writes.
import { cpSync, existsSync, mkdtempSync, rmSync } from 'node:fs';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { SOURCES, SOURCE_V4, type ApiRequest } from '../../src/contract/data.js';
import { textOf } from '../../src/contract/values.js';
import { createApiBridge } from '../../src/main/servers/api-bridge.js';
import { createDataSource } from '../../src/main/servers/data-source.js';
import { LOGOUT_PATH } from '../../src/main/servers/urls.js';
import { openSettings } from '../../src/main/settings.js';
import { sentenceOf } from '../../ui/src/api/sentence.js';
import { fakeQv } from '../fake-qv.js';
import { SAME_OWNER, openCookieStores } from '../sessions.js';
import { answerFields } from './answer-fields.js';
import { readEverything, type Attempt } from './reads.js';

/** The app's files with its sign-in. They are copied, since a server's answer can change the cookies. */
const SIGN_IN = ['cookies', 'settings.json'];

export interface ServerReport {
  origin: string;
  requests: number;
  /** Fields that the app needs and did not find. */
  missing: string[];
  /** Lists that had no entry, so their fields are unknown. */
  empty: string[];
  failures: string[];
}

/** A request without its ids, so that all tasks count as one. */
const nameOf = ({ path }: ApiRequest) => path.replace(/\/tasks\/[^/]+/, '/tasks/<task>').replace(/\/\d+/g, '/<id>');

function refuseWrites({ method = 'GET', path }: ApiRequest): void {
  if (method !== 'GET' || path.startsWith(LOGOUT_PATH)) throw new Error(`Only reading is allowed here, not ${method} ${path}.`);
}

/** One report for each server that the app is signed in to. */
export async function tryServers(dataDir: string, liveServer: string): Promise<ServerReport[]> {
  const copy = mkdtempSync(join(tmpdir(), 'quorvel-try-'));
  try {
    for (const name of SIGN_IN.filter(entry => existsSync(join(dataDir, entry))))
      cpSync(join(dataDir, name), join(copy, name), { recursive: true });
    const settings = openSettings(join(copy, 'settings.json'));
    const origin = textOf(settings.get('serverUrl'));
    if (settings.get('signedIn') !== true || !origin)
      throw new Error(`Nobody is signed in to the app whose data is in ${dataDir}.`);
    const cookieStores = await openCookieStores(copy);
    const { apiRequest } = createApiBridge(cookieStores);
    const data = createDataSource({ apiRequest, cookieStores, settings, liveServer, owner: SAME_OWNER });

    const reports: ServerReport[] = [];
    for (const source of SOURCES) {
      if (source === SOURCE_V4 && !(await data.v4Connection(origin)).connected) continue;
      const fields = answerFields();
      const failures = new Set<string>();
      let requests = 0;
      fakeQv({
        async 'api:request'(request) {
          refuseWrites(request);
          requests++;
          const answer = await data.dataRequest(origin, request, () => {});
          if (!answer.ok) failures.add(`${nameOf(request)}: ${answer.error ?? answer.status}`);
          return { ...answer, data: answer.ok ? fields.watch(answer.data, nameOf(request)) : answer.data };
        },
      });
      const attempt: Attempt = ask =>
        ask().catch((error: unknown) => {
          const sentence = sentenceOf(error);
          const isNoted = [...failures].some(failure => failure.endsWith(sentence)); // then the request is already named before it
          if (!isNoted) failures.add(sentence);
          return undefined;
        });
      await readEverything(attempt, source);
      reports.push({
        origin: source === SOURCE_V4 ? liveServer : origin,
        requests,
        missing: fields.missing(),
        empty: fields.empty(),
        failures: [...failures],
      });
    }
    await cookieStores.flush();
    return reports;
  } finally {
    rmSync(copy, { recursive: true, force: true });
  }
}
