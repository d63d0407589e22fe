// How much the local bridge adds to a tool call, and how many it serves at once.
import { fork } from 'node:child_process';
import { readFileSync } from 'node:fs';
import { fileURLToPath } from 'node:url';
import { quantile, type BenchRow } from './row.js';
import { signIn } from '../server/client.js';

const CALLS = 300;
const IN_FLIGHT = 50;
const MANY = 3000;

/** The median time of a call, one at a time, in milliseconds. */
async function timeOf(call: () => Promise<unknown>, times = CALLS): Promise<number> {
  const taken: number[] = [];
  for (let i = 0; i < times; i++) {
    const started = performance.now();
    await call();
    taken.push(performance.now() - started);
  }
  return quantile(taken);
}

/** How many calls a second are answered, with many at once. */
async function rateOf(call: () => Promise<unknown>): Promise<number> {
  const started = performance.now();
  let left = MANY;
  const agent = async () => {
    while (left-- > 0) await call();
  };
  await Promise.all(Array.from({ length: IN_FLIGHT }, agent));
  return MANY / ((performance.now() - started) / 1000);
}

/** Runs a file of this folder as a separate process, as in real use, until it has printed that many lines. */
async function start(file: string, args: string[], lines: number) {
  const child = fork(fileURLToPath(new URL(file, import.meta.url)), args, { stdio: ['ignore', 'pipe', 'inherit', 'ipc'] });
  let printed = '';
  for await (const text of child.stdout!) {
    printed += String(text);
    if (printed.split('\n').length > lines) break;
  }
  return { lines: printed.split('\n'), stop: () => child.kill() };
}

export async function benchBridge(): Promise<BenchRow[]> {
  const server = await start('../server/main.js', ['desktop', '--small'], 1);
  const url = server.lines[0]!.split(' ')[1]!;
  const bridge = await start('../bridge-main.js', [url], 2);
  try {
    const [mcpUrl, config] = bridge.lines as [string, string];
    const file = JSON.parse(readFileSync(config, 'utf8')) as { mcpServers: { quorvel: { headers: Record<string, string> } } };
    const headers = {
      ...file.mcpServers.quorvel.headers,
      'Content-Type': 'application/json',
      Accept: 'application/json, text/event-stream',
    };
    async function ask(method: string, params: object): Promise<void> {
      const body = JSON.stringify({ jsonrpc: '2.0', id: 1, method, params });
      const answer = await (await fetch(mcpUrl, { method: 'POST', headers, body })).text();
      if (!answer.includes('"result"') || answer.includes('"isError":true')) throw new Error(answer);
    }
    const getTask = () => ask('tools/call', { name: 'get_task', arguments: { task_id: '4' } });
    const direct = await signIn({ url });

    await timeOf(getTask, 1000); // a bridge that has been running for a while
    const through = await timeOf(getTask);
    const getDirectly = () => direct.get('/scrum/api/tasks/4/detail');
    const straight = await timeOf(getDirectly);
    const list = await timeOf(() => ask('tools/list', {}), 20);

    const perSecond = { app: await rateOf(getTask), bare: await rateOf(getDirectly) };
    return [
      {
        name: 'get_task through the bridge, against the server',
        unit: 'ms',
        app: through,
        bare: straight,
        limit: { mostTimes: 8 },
      },
      { name: `get_task, ${IN_FLIGHT} at once, none lost`, unit: 'calls/s', ...perSecond, limit: { leastTimes: 0.07 } },
      { name: 'List of all bridge tools', unit: 'ms', app: list, limit: { most: 50 } },
    ];
  } finally {
    bridge.stop();
    server.stop();
  }
}
