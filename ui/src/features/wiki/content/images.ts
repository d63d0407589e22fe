import type { FilePreview } from '#contract/data.js';
import { fromBase64 } from '../../../api/base64.js';
import { wikiAttachmentPath } from '../../../api/wiki.js';
import { element, type WikiRenderContext } from './render-context.js';

const ATTACHMENT_IMAGE_SRC = /^(?:https?:\/\/[^/]+)?(?:\/wiki)?\/docs\/attachments\/file\/(\d+)$/;

const showMissing = (image: HTMLImageElement) => image.replaceWith(element('span', 'wkd-img-missing', image.alt || 'Image'));

/** The main process is signed in to the server, and may load pictures that the page itself may not. */
async function showLoaded(
  image: HTMLImageElement,
  load: () => Promise<FilePreview>,
  { cancelled, objectUrls }: WikiRenderContext,
): Promise<void> {
  if (cancelled()) return;
  try {
    const { base64, mime } = await load();
    if (cancelled()) return;
    const url = URL.createObjectURL(new Blob([fromBase64(base64)], { type: mime || 'image/png' }));
    objectUrls.push(url);
    image.src = url;
  } catch {
    if (!cancelled()) showMissing(image);
  }
}

/**
 * Pictures from other sites load two at a time. A page can name any number of them, and each passes through the main process as a
 * whole: a hundred large ones at once would stop the app.
 */
const AT_ONCE = 2;
/** A site that does not respond delays the next picture for this long at most. */
const TURN_MS = 3000;
const lines = Array.from({ length: AT_ONCE }, () => Promise.resolve());
let turns = 0;

function inTurn(load: () => Promise<void>): void {
  const line = turns++ % AT_ONCE;
  const loadOrPass = () => Promise.race([load(), new Promise<void>(pass => setTimeout(pass, TURN_MS))]);
  lines[line] = lines[line]!.then(loadOrPass);
}

export function loadWikiImages(container: HTMLElement, context: WikiRenderContext): void {
  for (const image of container.querySelectorAll('img')) {
    image.addEventListener('error', () => showMissing(image), { once: true });
    const { src } = image; // the full address, as the browser resolves it
    const written = image.getAttribute('src');
    const id = ATTACHMENT_IMAGE_SRC.exec(written ?? '')?.[1];
    if (!written) {
      showMissing(image); // the sanitizer has removed the address, so nothing will ever load
    } else if (id) {
      image.removeAttribute('src');
      void showLoaded(image, () => window.qv.previewTaskFile(wikiAttachmentPath({ id: Number(id) }), context.source), context);
    } else if (src.startsWith('https:')) {
      image.removeAttribute('src');
      inTurn(() => showLoaded(image, () => window.qv.loadOutsidePicture(src), context));
    }
  }
}
