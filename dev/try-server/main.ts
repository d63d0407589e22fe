// npm run try-server: what a project server leaves out that the app needs. It only reads, with the sign-in of the installed app.
import { parseArgs } from 'node:util';
import { sentenceOf } from '../../src/contract/channel.js';
import { LIVE_SERVER_URL, normalizeServerUrl } from '../../src/main/servers/urls.js';
import { defaultDataDir } from '../../src/platform/chromium/data-dir.js';
import { tryServers } from './try-server.js';

const { values: asked } = parseArgs({ options: { 'user-data-dir': { type: 'string' } } });
const liveServer = normalizeServerUrl(process.env['QV_LIVE_SERVER_URL'] || LIVE_SERVER_URL);

function show(title: string, lines: readonly string[]): void {
  if (lines.length > 0) console.log(`\n${title}\n${lines.map(line => `  ${line}`).join('\n')}`);
}

try {
  const reports = await tryServers(asked['user-data-dir'] ?? defaultDataDir('Quorvel'), liveServer);
  for (const { origin, requests, missing, empty, failures } of reports) {
    console.log(`\n${origin}: ${requests} requests, ${missing.length} missing fields, ${failures.length} failures`);
    show('Missing fields:', missing);
    show('Failures:', failures);
    show('Without an entry, so their fields are unknown:', empty);
  }
  process.exitCode = reports.some(({ missing, failures }) => missing.length + failures.length > 0) ? 1 : 0;
} catch (error) {
  console.error(sentenceOf(error));
  process.exitCode = 1;
}
