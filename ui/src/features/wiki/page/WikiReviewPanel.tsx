import { useAnswerInSight } from '../../../api/answer.js';
import type { Source } from '../../../api/source.js';
import type { WikiPage, WikiReviewEvent } from '../../../api/wiki-records.js';
import { decideWikiReview, submitWikiReview, wikiReviewEvents, type WikiReviewDecision } from '../../../api/wiki-teamwork.js';
import { wikiDoc } from '../../../api/wiki.js';
import { Badge } from '../../../kit/badge.js';
import { Button } from '../../../kit/button.js';
import { Callout } from '../../../kit/callout.js';
import { TextArea } from '../../../kit/text-area.js';
import { toast } from '../../../kit/toaster.js';
import { ViewState } from '../../../kit/view-state.js';
import { UnsureNote } from '../../../shared/fields/DraftNotes.js';
import { useSentDraft } from '../../../shared/fields/use-sent-draft.js';
import { reviewStatusLabel } from '../../../shared/format/labels.js';
import { WikiTime } from '../WikiTime.js';
import { PanelNote, PanelPlaceholder, SectionTitle } from './panel-parts.js';
import { PersonSelect } from './PersonSelect.js';
import { reviewTone } from './review-tone.js';

const REVIEW_EVENT_LABELS = new Map([
  ['submit', 'asked for a review'],
  ['approve', 'approved'],
  ['request_changes', 'requested changes'],
]);

interface FormProps {
  docId: number;
  source: Source;
  /** The review is in a state that this form is for. */
  isOpen: boolean;
  /** Reads the page and its reviews again. */
  reload: () => void;
}

const NoteField = ({ label, value, onChange }: { label: string; value: string; onChange: (note: string) => void }) => (
  <TextArea dir="auto" aria-label={label} placeholder={label} value={value} onChange={event => onChange(event.target.value)} />
);

const Note = ({ text }: { text: string }) =>
  text && (
    <p dir="auto" className="whitespace-pre-line text-muted-foreground select-text">
      {text}
    </p>
  );

/** The review has changed meanwhile, and its form is gone. The note that was written in it stays, so that the user can copy it. */
const LeftNote = ({ text, onDiscard }: { text: string; onDiscard: () => void }) =>
  text && (
    <div className="border-b p-3">
      <Callout
        action={
          <Button size="sm" onClick={onDiscard}>
            Discard
          </Button>
        }
      >
        <p>You wrote this note before the review changed:</p>
        <Note text={text} />
      </Callout>
    </div>
  );

/** `modified` belongs to the version of the page in sight, which the decision is about. */
function DecisionForm({ docId, modified, source, isOpen, reload }: FormProps & Pick<WikiPage, 'modified'>) {
  const { value, setValue, discard, isSending, isUnsure, send } = useSentDraft(`decision page ${source} ${docId}`, '');
  const decide = async (action: WikiReviewDecision) => {
    const isSent = await send(async note => {
      const { doc } = await wikiDoc(docId, source);
      if (doc.modified !== modified) {
        reload();
        throw new Error('Somebody has changed this page meanwhile. Read it again before you decide.');
      }
      await decideWikiReview(docId, action, note.trim(), source);
      toast.success(action === 'approve' ? 'Page approved.' : 'Changes requested.');
    });
    if (isSent) reload();
  };
  if (!isOpen) return <LeftNote text={value} onDiscard={discard} />;
  return (
    <div className="flex flex-col gap-2 border-b p-3">
      <NoteField label="Note for the author (optional)" value={value} onChange={setValue} />
      <UnsureNote shown={isUnsure} what="your decision" />
      {/* A new version gets new buttons. Otherwise the second half of a double click would approve it unread. */}
      <div key={modified} className="flex justify-end gap-2">
        <Button disabled={isSending} onClick={() => void decide('request_changes')}>
          Request changes
        </Button>
        <Button kind="primary" disabled={isSending} onClick={() => void decide('approve')}>
          Approve
        </Button>
      </div>
    </div>
  );
}

/** No reviewer is chosen at first. */
const NO_REQUEST = { reviewer: '', note: '' };

function RequestForm({ docId, source, isOpen, reload }: FormProps) {
  const { value, setValue, discard, isSending, isUnsure, send } = useSentDraft(`review page ${source} ${docId}`, NO_REQUEST);
  const ask = async () => {
    const isSent = await send(async ({ reviewer, note }) => {
      await submitWikiReview(docId, Number(reviewer), note.trim(), source);
      toast.success('Review requested.');
    });
    if (isSent) reload();
  };
  if (!isOpen) return <LeftNote text={value.note} onDiscard={discard} />;
  return (
    <div className="flex flex-col gap-2 border-b p-3">
      <h2 className="font-medium">Ask for a review</h2>
      <PersonSelect
        aria-label="Reviewer"
        source={source}
        placeholder="Choose a reviewer"
        value={value.reviewer || undefined}
        onChange={reviewer => setValue({ ...value, reviewer })}
      />
      <NoteField
        label="What should they look at? (optional)"
        value={value.note}
        onChange={note => setValue({ ...value, note })}
      />
      <UnsureNote shown={isUnsure} what="the request" />
      <Button kind="primary" className="self-end" disabled={!value.reviewer || isSending} onClick={() => void ask()}>
        Request review
      </Button>
    </div>
  );
}

const ReviewHistory = ({ events, now }: { events: WikiReviewEvent[]; now: number }) => (
  <ol className="flex flex-col gap-2.5 p-3">
    {events.map(({ actor, action, reviewer, note, created }, index) => (
      <li key={index}>
        <div className="flex items-baseline justify-between gap-2">
          <p className="min-w-0">
            <b className="font-semibold">{actor}</b> {REVIEW_EVENT_LABELS.get(action) ?? action}
            {action === 'submit' && reviewer && ` from ${reviewer}`}
          </p>
          <WikiTime at={created} now={now} className="flex-none text-sm text-muted-foreground" />
        </div>
        <Note text={note} />
      </li>
    ))}
  </ol>
);

interface WikiReviewPanelProps {
  doc: WikiPage;
  source: Source;
  now: number;
  onChanged: () => void;
}

export function WikiReviewPanel({ doc, source, now, onChanged }: WikiReviewPanelProps) {
  const { id, modified, review, review_state, caps } = doc;
  const events = useAnswerInSight(() => wikiReviewEvents(id, source), [id, source, review_state]);
  const inReview = review_state === 'in_review';
  const reload = () => {
    events.reload();
    onChanged();
  };
  return (
    <>
      <div className="flex flex-col gap-1.5 border-b p-3">
        <div className="flex flex-wrap items-center gap-x-2">
          <Badge tone={reviewTone(review_state)}>{reviewStatusLabel(review_state) || 'Not reviewed'}</Badge>
          {review.reviewer && <span>Reviewer: {review.reviewer}</span>}
        </div>
        <Note text={review.note} />
      </div>
      <DecisionForm docId={id} modified={modified} source={source} isOpen={inReview && review.is_reviewer} reload={reload} />
      <RequestForm docId={id} source={source} isOpen={!inReview && caps.edit} reload={reload} />
      <SectionTitle title="History" />
      <ViewState
        {...events}
        placeholder={<PanelPlaceholder rows={1} />}
        empty={events.value?.length === 0 && <PanelNote>No reviews yet.</PanelNote>}
      >
        {value => <ReviewHistory events={value} now={now} />}
      </ViewState>
    </>
  );
}
