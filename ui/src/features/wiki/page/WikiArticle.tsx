/*
 * Renders a wiki page as an article: a header with the title, its states and who changed it, and
 * the body below. Body chooses between a button that leads to the web, a note that the page is
 * empty, and the content itself. The placeholder at the end has the same rough shape, for use
 * before there is a page.
 */
import { Globe } from 'lucide-react';
import type { Source } from '../../../api/source.js';
import type { WikiPage } from '../../../api/wiki-records.js';
import { Badge } from '../../../kit/badge.js';
import { Button } from '../../../kit/button.js';
import { EmptyState } from '../../../kit/empty-state.js';
import { Skeleton } from '../../../kit/skeleton.js';
import { reviewStatusLabel, wikiStatusLabel } from '../../../shared/format/labels.js';
import { WikiContent } from '../content/WikiContent.js';
import { iconAndTitle } from '../icon-and-title.js';
import { WikiTime } from '../WikiTime.js';
import { reviewTone } from './review-tone.js';

interface WikiArticleProps {
  doc: WikiPage;
  source: Source;
  now: number;
  onOpenWeb: () => void;
  onOpenPanel: (panel: string) => void;
}

/**
 * The mode is checked before the content, so a published web page gets its button even when its
 * content is empty.
 */
function Body({ doc, source, onOpenWeb, onOpenPanel }: WikiArticleProps) {
  if (doc.content_mode === 'html')
    return (
      <EmptyState
        className="rounded-lg border"
        icon={<Globe />}
        title="This page is a published web page, which the app does not show."
        action={<Button onClick={onOpenWeb}>Open in web</Button>}
      />
    );
  // White space alone counts as empty, but markup does not: a page with just an empty paragraph
  // element still goes to WikiContent.
  if (!doc.content.trim()) return <p className="text-muted-foreground">This page is empty.</p>;
  return (
    <WikiContent
      html={doc.content}
      source={source}
      properties={doc.frontmatter}
      onOpenWeb={onOpenWeb}
      onOpenPanel={onOpenPanel}
    />
  );
}

export function WikiArticle(props: WikiArticleProps) {
  const { doc, now } = props;
  // Published is the normal state and gets no badge; the empty text hides it.
  const status = doc.pub_state === 'published' ? '' : wikiStatusLabel(doc.pub_state);
  // The badge is left out when the label is empty, and takes its tone from the state, not from the
  // label.
  const review = reviewStatusLabel(doc.review_state);
  return (
    <article className="p-4 @max-[480px]:p-1">
      <header className="mb-6">
        <h1 dir="auto" className="text-2xl font-semibold select-text">
          {iconAndTitle(doc)}
        </h1>
        <div className="mt-1.5 flex flex-wrap items-center gap-x-3 gap-y-1 text-sm wrap-anywhere text-muted-foreground">
          {status && <Badge>{status}</Badge>}
          {review && <Badge tone={reviewTone(doc.review_state)}>{review}</Badge>}
          <span>
            Updated <WikiTime at={doc.modified} now={now} />
            {doc.editor && ` by ${doc.editor}`}
          </span>
          {doc.author && doc.author !== doc.editor && <span>Created by {doc.author}</span>}
        </div>
      </header>
      <Body {...props} />
    </article>
  );
}

/**
 * The three bars stand for the title, the line of details and the body.
 */
export const ArticlePlaceholder = () => (
  <div className="mx-auto w-full max-w-[760px] p-8">
    <Skeleton className="h-8 w-2/3" />
    <Skeleton className="mt-2 h-3.5 w-1/3" />
    <Skeleton className="mt-7 h-64" />
  </div>
);
