import type { FilePreview } from '#contract/data.js';
import { wikiAttachmentPath } from '../../../api/wiki.js';
import { base64ToBytes } from '../../../shared/tabs/preview-kinds.js';
import { element, type WikiRenderContext } from './render-context.js';

const ATTACHMENT_IMAGE_SRC = /^(?:https?:\/\/[^/]+)?(?:\/wiki)?\/docs\/attachments\/file\/(\d+)$/;

const showMissing = (image: HTMLImageElement) => image.replaceWith(element('span', 'wkd-img-missing', image.alt || 'Image'));

/** The main process has the server's sign-in, and is let in where the browser is not. */
async function showLoaded(
  image: HTMLImageElement,
  load: () => Promise<FilePreview>,
  { cancelled, objectUrls }: WikiRenderContext,
): Promise<void> {
  image.removeAttribute('src');
  try {
    const { base64, mime } = await load();
    if (cancelled()) return;
    const url = URL.createObjectURL(new Blob([base64ToBytes(base64)], { type: mime || 'image/png' }));
    objectUrls.push(url);
    image.src = url;
  } catch {
    if (!cancelled()) showMissing(image);
  }
}

export function loadWikiImages(container: HTMLElement, context: WikiRenderContext): void {
  for (const image of container.querySelectorAll('img')) {
    image.addEventListener('error', () => showMissing(image), { once: true });
    const { src } = image; // the whole address, as the browser reads it
    const written = image.getAttribute('src');
    const id = ATTACHMENT_IMAGE_SRC.exec(written ?? '')?.[1];
    if (!written)
      showMissing(image); // the sanitizer has refused it, and nothing will ever load
    else if (id)
      void showLoaded(image, () => window.qv.previewTaskFile(wikiAttachmentPath({ id: Number(id) }), context.source), context);
    else if (src.startsWith('https:')) void showLoaded(image, () => window.qv.loadOutsidePicture(src), context);
  }
}
