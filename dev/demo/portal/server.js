// The dev server. All checkouts share one port, so that the preview always shows the one that was started last.
import { readFile } from 'node:fs/promises';
import { createServer } from 'node:http';
import { setTimeout as sleep } from 'node:timers/promises';

const port = Number(process.env.PORT || 5173);
const address = `http://127.0.0.1:${port}`;
const checkout = new URL('.', import.meta.url).href;
const TYPES = { html: 'text/html', css: 'text/css', js: 'text/javascript' };

async function answer({ method, url }, response) {
  if (url === '/checkout' && method === 'DELETE') return response.end(() => process.exit());
  if (url === '/checkout') return response.end(checkout);
  const [, name = 'index.html', ending = 'html'] = /^\/([\w-]+\.(html|css|js))/.exec(url) ?? [];
  const file = await readFile(new URL(name, checkout)).catch(() => null);
  response.writeHead(file ? 200 : 404, { 'content-type': `${TYPES[ending]}; charset=utf-8`, 'cache-control': 'no-store' });
  response.end(file ?? 'Not found.');
}

/** Empty when the port is free, or belongs to another program. */
async function servedCheckout() {
  const text = await fetch(`${address}/checkout`).then(
    response => response.text(),
    () => '',
  );
  return text.startsWith('file:') ? text : '';
}

async function waitUntil(holds) {
  for (let tries = 0; !(await holds()); tries++) {
    if (tries === 300) throw new Error(`Waited in vain for the server at ${address}.`);
    await sleep(100);
  }
}

const announce = () => console.log(`The portal runs at http://localhost:${port}/`);

if (process.argv.includes('--wait')) {
  await waitUntil(async () => (await servedCheckout()) === checkout);
  announce();
} else {
  if (await servedCheckout()) await fetch(`${address}/checkout`, { method: 'DELETE' });
  await waitUntil(async () => !(await servedCheckout()));
  createServer((request, response) => void answer(request, response)).listen(port, '127.0.0.1', announce);
}
