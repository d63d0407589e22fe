import { wikiAttachmentPath } from '../../../api/wiki.js';
import { base64ToBytes } from '../../../shared/tabs/preview-kinds.js';
import { element, type WikiRenderContext } from './render-context.js';

const ATTACHMENT_IMAGE_SRC = /^(?:https?:\/\/[^/]+)?(?:\/wiki)?\/docs\/attachments\/file\/(\d+)$/;

const showMissing = (image: HTMLImageElement) => image.replaceWith(element('span', 'wkd-img-missing', image.alt || 'Image'));

/** Attachments need the server's sign-in, which only the main process has. */
async function loadAttachment(image: HTMLImageElement, id: number, { source, cancelled, objectUrls }: WikiRenderContext) {
  image.removeAttribute('src');
  try {
    const { base64, mime } = await window.qv.previewTaskFile(wikiAttachmentPath({ id }), source);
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
    const address = image.getAttribute('src');
    const id = ATTACHMENT_IMAGE_SRC.exec(address ?? '')?.[1];
    if (!address)
      showMissing(image); // the sanitizer has refused it, and nothing will ever load
    else if (id) void loadAttachment(image, Number(id), context);
  }
}
