/*
 * Lists the comments of a wiki page, the open ones first and the resolved ones behind a button,
 * with a form on top for those who may comment. A posted comment loads the list again, while
 * resolving and reacting only merge the saved fields into the comment concerned. As in the panel
 * of action items, usePlaces decides the group of a comment, and its own state decides the count.
 */
import { useEffect, useRef, useState, type KeyboardEvent } from 'react';
import type { Source } from '../../../api/source.js';
import { usePlaces } from '../../../api/user-busy.js';
import type { WikiComment } from '../../../api/wiki-records.js';
import { addWikiComment, wikiComments } from '../../../api/wiki-teamwork.js';
import { Button } from '../../../kit/button.js';
import { TextArea } from '../../../kit/text-area.js';
import { ViewState } from '../../../kit/view-state.js';
import { UnsureNote } from '../../../shared/fields/DraftNotes.js';
import { useSentDraft } from '../../../shared/fields/use-sent-draft.js';
import { PanelNote, PanelPlaceholder } from './panel-parts.js';
import { usePanelList, type PanelPage } from './use-panel-list.js';
import { WikiCommentItem } from './WikiCommentItem.js';

interface WikiCommentsPanelProps extends PanelPage {
  /**
   * Decides about the form only; resolving and reacting are offered without it.
   */
  canComment: boolean;
  now: number;
  /** Called with the number of open comments. */
  onCount: (count: number) => void;
}

/**
 * Keeps its text under a key of source and page, so a draft belongs to one page on one server. The
 * parent hears of a new comment only through onPosted.
 */
function CommentForm({ docId, source, onPosted }: { docId: number; source: Source; onPosted: () => void }) {
  const { value: text, setValue: setText, isSending, isUnsure, send } = useSentDraft(`comment page ${source} ${docId}`, '');
  const area = useRef<HTMLTextAreaElement>(null);
  async function post(): Promise<void> {
    // The keyboard shortcut does not pass through the button, so its disabled state does not stop
    // a blank comment; this line does.
    if (!text.trim()) return;
    area.current!.focus(); // what the user types next is another comment
    // The text is trimmed only on its way to the server, so the field keeps the spaces the user is
    // typing. The list is loaded again only if send reports success.
    const isPosted = await send(comment => addWikiComment(docId, comment.trim(), source));
    if (isPosted) onPosted();
  }
  function postOnEnter(event: KeyboardEvent): void {
    // Enter alone still starts a new line. Posting takes Ctrl or, on a Mac, Command with it.
    if (event.key !== 'Enter' || !(event.ctrlKey || event.metaKey)) return;
    event.preventDefault();
    void post();
  }
  return (
    <div className="flex flex-col items-end gap-2 border-b p-3">
      <TextArea
        ref={area}
        dir="auto"
        aria-label="Add a comment"
        placeholder="Add a comment"
        value={text}
        onChange={event => setText(event.target.value)}
        onKeyDown={postOnEnter}
      />
      <UnsureNote shown={isUnsure} what="the comment" />
      <Button kind="primary" disabled={!text.trim() || isSending} onClick={() => void post()}>
        {isSending ? 'Posting...' : 'Comment'}
      </Button>
    </div>
  );
}

export function WikiCommentsPanel({ docId, source, reloads, canComment, now, onCount }: WikiCommentsPanelProps) {
  const comments = usePanelList(wikiComments, { docId, source, reloads });
  // Resolved comments start hidden. While they are, they are not rendered at all, and only their
  // number shows on the button.
  const [resolvedShown, setResolvedShown] = useState(false);
  const placeOf = usePlaces(comments.value);
  // The list stays undefined until it is loaded, and both groups are empty then.
  const open = comments.value?.filter(comment => !placeOf(comment).is_resolved) ?? [];
  const resolved = comments.value?.filter(comment => placeOf(comment).is_resolved) ?? [];
  // Can differ from the length of the open group: a comment just resolved leaves this count at
  // once, even if placeOf still keeps it in its place.
  const openCount = comments.value?.filter(comment => !comment.is_resolved).length ?? 0;
  // An effect, because the parent must not be updated while this panel renders.
  useEffect(() => onCount(openCount), [onCount, openCount]);

  // Shown at once: on a slow server the user would click again, and take the reaction back.
  const showSaved = (id: number, saved: Partial<WikiComment>) =>
    comments.patch(list => list.map(comment => (comment.id === id ? { ...comment, ...saved } : comment)));
  // Both groups use the same row, and each row takes its key from the comment's id, so a patched
  // comment keeps its row within its group.
  const item = (comment: WikiComment) => (
    <WikiCommentItem key={comment.id} comment={comment} source={source} now={now} onChanged={showSaved} />
  );
  return (
    <ViewState {...comments} placeholder={<PanelPlaceholder />}>
      {canComment && <CommentForm docId={docId} source={source} onPosted={comments.reload} />}
      {open.length === 0 ? <PanelNote>No open comments.</PanelNote> : open.map(item)}
      {resolved.length > 0 && (
        <Button
          kind="quiet"
          size="sm"
          className="m-1"
          aria-expanded={resolvedShown}
          onClick={() => setResolvedShown(!resolvedShown)}
        >
          {`${resolvedShown ? 'Hide' : 'Show'} ${resolved.length} resolved`}
        </Button>
      )}
      {resolvedShown && resolved.map(item)}
    </ViewState>
  );
}
