import { shorten, withVisibleControls } from '#contract/text.js';
import type { Source } from '../../api/source.js';
import { wikiAttachmentPath } from '../../api/wiki.js';
import { toast } from '../../kit/toaster.js';
import { saveWithToast } from '../fields/save-with-toast.js';
import { openExternal } from './open-external.js';
import { openServerPage } from './open-server-page.js';
import { openWikiPageTab } from './open-wiki-page.js';

const OUTSIDE = /^(?:https?|mailto):/i;
/** The server shows the whole wiki at one address, and what follows the "#" names the page. */
const WIKI_PAGE = /^(?:\/wiki\/docs\/?)?#\/doc\/(\d+)/;
const WIKI_FILE = /^(?:\/wiki)?\/docs\/attachments\/file\/(\d+)$/;
/** Two slashes, of either kind, begin the name of another host. */
const SERVER_PATH = /^\/(?![/\\])/;

const SHOWN_CHARS = 100;

/**
 * Opens a link in what a server sends, which may leave out the server's own address. Says so when the link leads nowhere from
 * here, as the path of a file on somebody's computer does. `title` names the tab that it opens.
 */
export function openServerLink(link: string, { title, source }: { title: string; source: Source }): void {
  const address = link.trim();
  const pageId = WIKI_PAGE.exec(address)?.[1];
  const fileId = WIKI_FILE.exec(address)?.[1];
  if (OUTSIDE.test(address)) void openExternal(address);
  else if (pageId) openWikiPageTab({ id: Number(pageId), title }, source);
  else if (fileId) void saveWithToast(() => window.qv.downloadTaskFile(wikiAttachmentPath({ id: Number(fileId) }), source));
  else if (SERVER_PATH.test(address)) void openServerPage({ path: address, title, source });
  else {
    const shown = shorten(withVisibleControls(address), SHOWN_CHARS);
    toast.info(`This link leads to "${shown}", which is no address on the web or on the server.`);
  }
}
