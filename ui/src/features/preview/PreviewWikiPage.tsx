/*
 * Shows one wiki page read-only in a preview tab, with actions to reload it, open it in its own
 * tab or open it on the web. `loadPage` fetches the document, `useAnswerInSight` holds its state,
 * and `ViewState` gets that state together with the placeholder and the function that renders the
 * content. The header lies outside `ViewState`, so its actions do not depend on a loaded page.
 */
import { BookOpen, ExternalLink } from 'lucide-react';
import { useAnswerInSight } from '../../api/answer.js';
import { ApiError } from '../../api/request.js';
import type { Source } from '../../api/source.js';
import { wikiDoc } from '../../api/wiki.js';
import { Button } from '../../kit/button.js';
import { RefreshButton } from '../../kit/refresh-button.js';
import { ViewState } from '../../kit/view-state.js';
import { PaneHeader, View, ViewBody } from '../../kit/view.js';
import { openWikiInWeb, openWikiPageTab } from '../../shared/tabs/open-wiki-page.js';
import { WikiContent } from '../wiki/index.js';
import { PreviewPlaceholder } from './PreviewPlaceholder.js';

async function loadPage(docId: number, source: Source) {
  try {
    return (await wikiDoc(docId, source)).doc;
  } catch (error) {
    // Only a 404 gets a sentence of its own. Other errors pass through unchanged and keep their
    // type and details.
    throw error instanceof ApiError && error.status === 404 ? new Error('The page was not found.') : error;
  }
}

export function PreviewWikiPage({ docId, name, source }: { docId: number; name: string; source: Source }) {
  // Both values identify the page, since a number belongs to one source. A change of either calls
  // for another load.
  const answer = useAnswerInSight(() => loadPage(docId, source), [docId, source]);
  // The tab's name serves until the page is there, and also for a page with an empty title. The
  // two open actions pass on the same title.
  const title = answer.value?.title || name;
  const openPage = () => void openWikiPageTab({ id: docId, title }, source);
  const openInWeb = () => void openWikiInWeb({ id: docId, title }, source);
  return (
    <View>
      <PaneHeader
        icon={<BookOpen />}
        title={title}
        actions={
          <>
            <RefreshButton size="md" label="Reload" name="Reload page" loading={answer.loading} onRefresh={answer.reload} />
            <Button kind="quiet" onClick={openPage}>
              Open page
            </Button>
            <Button kind="quiet" icon={<ExternalLink />} onClick={openInWeb}>
              Open in web
            </Button>
          </>
        }
      />
      <ViewState {...answer} placeholder={<PreviewPlaceholder />}>
        {({ content, frontmatter }) => (
          <ViewBody width="text">
            <h1 dir="auto" className="pt-2 text-xl font-semibold select-text">
              {title}
            </h1>
            {content ? (
              <WikiContent html={content} properties={frontmatter} source={source} onOpenWeb={openInWeb} onOpenPanel={openPage} />
            ) : (
              <p className="text-muted-foreground">This page is empty.</p>
            )}
          </ViewBody>
        )}
      </ViewState>
    </View>
  );
}
