// Highlights code off the page's thread: a few hundred lines take longer than many frames.
import { highlightCode } from '../../../shared/markup/highlight.js';

addEventListener('message', async ({ data, ports }: MessageEvent<{ code: string; language: string }>) => {
  const [reply] = ports;
  // oxlint-disable-next-line unicorn/require-post-message-target-origin
  reply?.postMessage(await highlightCode(data.code, data.language));
});
