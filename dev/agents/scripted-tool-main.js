// The program behind `scriptedTool`. Plain JavaScript, so that it runs before anything is built.
import { spawn } from 'node:child_process';
import { once } from 'node:events';
import { appendFileSync, readFileSync, writeFileSync } from 'node:fs';
import { setTimeout as sleep } from 'node:timers/promises';

const [path, ...args] = process.argv.slice(2);
const start = { args, env: process.env, cwd: process.cwd(), pid: process.pid };
appendFileSync(`${path}.starts`, `${JSON.stringify(start)}\n`);
writeFileSync(`${path}.input`, '');

let unread = '';
process.stdin.setEncoding('utf8').on('data', text => {
  unread += text;
  appendFileSync(`${path}.input`, text);
});
const inputEnded = once(process.stdin, 'end');
const write = (stream, data) => new Promise(resolve => stream.write(data, resolve));
const stay = () => setInterval(() => {}, 60_000);

const STEPS = {
  print: record => write(process.stdout, `${JSON.stringify(record)}\n`),
  async repeat(record) {
    for (;;) await STEPS.print(record);
  },
  raw: text => write(process.stdout, text),
  bytes: bytes => write(process.stdout, Buffer.from(bytes)),
  stderr: text => write(process.stderr, text),
  pause: ms => sleep(ms),
  exit: code => process.exit(code),
  async until(text) {
    while (!unread.includes(text)) await once(process.stdin, 'data');
    unread = unread.slice(unread.indexOf(text) + text.length);
  },
  async act(role) {
    if (role === 'ignore SIGTERM') process.on('SIGTERM', () => {});
    if (role === 'start a child') spawn('/bin/sh', ['-c', 'trap "" TERM; sleep 600'], { stdio: 'ignore' });
    if (role === 'stay') await new Promise(stay);
    if (role === 'print without end') for (;;) await write(process.stdout, 'x'.repeat(65_536));
  },
};

for (const step of JSON.parse(readFileSync(`${path}.script`, 'utf8'))) {
  const [[name, value]] = Object.entries(step);
  await STEPS[name](value);
}
await inputEnded;
