import { useId, useState, type ReactNode } from 'react';
import type { Source } from '../../../api/source.js';
import { setWikiActionItemDone } from '../../../api/wiki-teamwork.js';
import { Badge } from '../../../kit/badge.js';
import { Checkbox } from '../../../kit/checkbox.js';
import { cx } from '../../../kit/cx.js';
import { List, ListRow } from '../../../kit/list.js';
import { BlocksPlaceholder } from '../../../kit/placeholders.js';
import { SectionCard } from '../../../kit/section-card.js';
import { ViewState } from '../../../kit/view-state.js';
import { ViewBody, ViewHeader } from '../../../kit/view.js';
import { useSaving } from '../../../shared/fields/use-saving.js';
import { formatWikiDate } from '../../../shared/format/format-time.js';
import { useNow } from '../../../shared/format/use-now.js';
import { openWikiPageTab } from '../../../shared/tabs/open-wiki-page.js';
import { NodeIcon } from '../NodeIcon.js';
import { isLeaf } from './use-wiki-tree.js';
import { wikiSourceLabel, type OwnAction, type WikiOverview } from './wiki-overview.js';

const RECENT_SHOWN = 8;

interface HomeSectionProps {
  title: string;
  empty: string;
  /** Whether a server has not sent its part yet, so that an empty list may not be empty. */
  incomplete: boolean;
  children: ReactNode[];
}

const HomeSection = ({ title, empty, incomplete, children }: HomeSectionProps) =>
  (children.length > 0 || !incomplete) && (
    <SectionCard title={title} flush>
      {children.length === 0 ? <p className="px-3 py-1.5 text-muted-foreground">{empty}</p> : <List>{children}</List>}
    </SectionCard>
  );

/** A ticked item stays in the list until the list is loaded again. */
function ActionRow({ item }: { item: OwnAction }) {
  const [saving, save] = useSaving();
  const [isDone, setIsDone] = useState(false);
  const textId = useId();
  const title = item.doc_title || 'Wiki page';
  const tick = () =>
    save(async () => {
      await setWikiActionItemDone(item.id, !isDone, item.source);
      setIsDone(!isDone);
    });
  return (
    <div data-row className="flex items-start gap-2 border-b px-3 py-1.5 last:border-b-0">
      <Checkbox
        className="mt-[3px]"
        aria-label={isDone ? 'Mark as open' : 'Mark as done'}
        aria-describedby={textId}
        checked={saving !== isDone}
        onCheckedChange={tick}
      />
      <div className="min-w-0 flex-1">
        <p id={textId} dir="auto" className={cx('select-text', isDone && 'text-muted-foreground line-through')}>
          {item.text}
        </p>
        <button
          type="button"
          className="block max-w-full truncate rounded-sm text-sm text-muted-foreground underline-offset-2 hover:text-foreground hover:underline"
          onClick={() => openWikiPageTab({ id: item.document_id, title }, item.source)}
        >
          {title}
        </button>
      </div>
    </div>
  );
}

interface WikiHomeProps {
  overview: WikiOverview | undefined;
  loading: boolean;
  reload: () => void;
}

/** Nothing to show has loaded yet, or only failures have come. */
function isUnknown({ waiting, workProblem, pagesProblem, reviews, actions, drafts, recent }: WikiOverview): boolean {
  const isMissing = waiting || Boolean(workProblem && pagesProblem);
  return isMissing && [reviews, actions, drafts, recent].every(list => list.length === 0);
}

export function WikiHome({ overview, loading, reload }: WikiHomeProps) {
  const now = useNow(60_000);
  const severalSources = overview !== undefined && overview.shelves.length > 1;
  const pageRow = (page: { id: number; title: string; icon: string; source: Source }, sideText = '') => (
    <ListRow
      key={`${page.source}-${page.id}`}
      mark={<NodeIcon node={page} />}
      title={page.title}
      time={
        <span className="flex items-center gap-2">
          <span className="max-w-32 truncate">{sideText}</span>
          {severalSources && <Badge>{wikiSourceLabel(page.source)}</Badge>}
        </span>
      }
      onOpen={() => openWikiPageTab(page, page.source)}
    />
  );
  return (
    <>
      <ViewHeader title="Wiki" />
      <ViewState
        value={overview && isUnknown(overview) ? null : overview}
        error={overview?.workProblem ?? overview?.pagesProblem}
        loading={loading}
        reload={reload}
        placeholder={<BlocksPlaceholder heights={[70, 130, 70, 130]} />}
      >
        {({ reviews, actions, drafts, recent, workProblem, pagesProblem, waiting }) => (
          <ViewBody>
            <HomeSection title="Waiting for your review" empty="Nothing to review." incomplete={waiting || Boolean(workProblem)}>
              {reviews.map(page => pageRow(page, page.space))}
            </HomeSection>
            <HomeSection title="Your action items" empty="No open action items." incomplete={waiting || Boolean(workProblem)}>
              {actions.map(item => (
                <ActionRow key={`${item.source}-${item.id}`} item={item} />
              ))}
            </HomeSection>
            <HomeSection title="Your drafts" empty="No drafts." incomplete={waiting || Boolean(workProblem)}>
              {drafts.map(page => pageRow(page, formatWikiDate(page.modified, now).short))}
            </HomeSection>
            <HomeSection title="Recently viewed" empty="Pages you open show here." incomplete={waiting || Boolean(pagesProblem)}>
              {recent
                .filter(isLeaf)
                .slice(0, RECENT_SHOWN)
                .map(page => pageRow(page))}
            </HomeSection>
          </ViewBody>
        )}
      </ViewState>
    </>
  );
}
