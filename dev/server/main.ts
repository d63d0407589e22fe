/*
 * Checks all arguments before the first server starts, so a wrong name or port leaves nothing
 * running. The servers then start one after another, in the order in which they were named.
 */
import { parseArgs } from 'node:util';
import type { Kind } from './data/kind.js';
import { startStandIn } from './stand-in.js';

// Starts the stand-in servers and prints their addresses, one a line: "desktop http://127.0.0.1:4100".
const { positionals, values } = parseArgs({
  allowPositionals: true,
  options: { port: { type: 'string' }, small: { type: 'boolean', default: false }, help: { type: 'boolean', default: false } },
});
const kinds = positionals.length > 0 ? positionals : ['desktop', 'v4'];
const port = Number(values.port ?? 0);
const isKind = (text: string): text is Kind => text === 'desktop' || text === 'v4';

if (values.help || !kinds.every(isKind) || !Number.isInteger(port)) {
  console.error(`Usage: main.js [desktop] [v4] [--port NUMBER] [--small]
Without a name both servers start, the second on the next port. --small leaves out the sample tasks.`);
  process.exitCode = values.help ? 0 : 1;
} else {
  for (const [at, kind] of kinds.entries()) {
    // A port of 0 stays 0 for both servers and is not counted up; 4100 gives 4100 and 4101.
    const { url } = await startStandIn({ kind, port: port && port + at, sample: !values.small });
    console.log(`${kind} ${url}`);
  }
}
