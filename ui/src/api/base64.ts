// Files pass between the page and the main process as base64. The browser has functions for it, but Node.js 20, which runs the tests,
// does not.

/** A function call can take only so many arguments. */
const BYTES_PER_CALL = 0x8000;

export function toBase64(bytes: Uint8Array): string {
  let text = '';
  for (let at = 0; at < bytes.length; at += BYTES_PER_CALL)
    text += String.fromCharCode(...bytes.subarray(at, at + BYTES_PER_CALL));
  return btoa(text);
}

/** A plain loop: `Uint8Array.from` blocks the page for over a second on the largest files. */
export function fromBase64(base64: string): Uint8Array<ArrayBuffer> {
  const text = atob(base64);
  const bytes = new Uint8Array(text.length);
  for (let at = 0; at < text.length; at++) bytes[at] = text.charCodeAt(at);
  return bytes;
}
