import { useEffect, useState, type KeyboardEvent } from 'react';
import type { Source } from '../../../api/source.js';
import type { WikiComment } from '../../../api/wiki-records.js';
import { addWikiComment, wikiComments } from '../../../api/wiki-teamwork.js';
import { Button } from '../../../kit/button.js';
import { TextArea } from '../../../kit/text-area.js';
import { ViewState } from '../../../kit/view-state.js';
import { takeOutSent } from '../../../shared/fields/typed-since.js';
import { useSaving } from '../../../shared/fields/use-saving.js';
import { PanelNote, PanelPlaceholder } from './panel-parts.js';
import { usePanelList, type PanelPage } from './use-panel-list.js';
import { WikiCommentItem } from './WikiCommentItem.js';

interface WikiCommentsPanelProps extends PanelPage {
  canComment: boolean;
  now: number;
  /** Told how many comments are open. */
  onCount: (count: number) => void;
}

function CommentForm({ docId, source, onPosted }: { docId: number; source: Source; onPosted: () => void }) {
  const [text, setText] = useState('');
  const [posting, save] = useSaving();
  function post(): void {
    if (!text.trim()) return;
    void save(async () => {
      await addWikiComment(docId, text.trim(), source);
      takeOutSent(text, setText);
      onPosted();
    });
  }
  function postOnEnter(event: KeyboardEvent): void {
    if (event.key !== 'Enter' || !(event.ctrlKey || event.metaKey)) return;
    event.preventDefault();
    post();
  }
  return (
    <div className="flex flex-col items-end gap-2 border-b p-3">
      <TextArea
        dir="auto"
        aria-label="Add a comment"
        placeholder="Add a comment"
        value={text}
        onChange={event => setText(event.target.value)}
        onKeyDown={postOnEnter}
      />
      <Button kind="primary" disabled={!text.trim() || posting} onClick={post}>
        {posting ? 'Posting...' : 'Comment'}
      </Button>
    </div>
  );
}

export function WikiCommentsPanel({ docId, source, reloads, canComment, now, onCount }: WikiCommentsPanelProps) {
  const comments = usePanelList(wikiComments, { docId, source, reloads });
  const [resolvedShown, setResolvedShown] = useState(false);
  const open = comments.value?.filter(comment => !comment.is_resolved) ?? [];
  const resolved = comments.value?.filter(comment => comment.is_resolved) ?? [];
  useEffect(() => onCount(open.length), [onCount, open.length]);

  const item = (comment: WikiComment) => (
    <WikiCommentItem key={comment.id} comment={comment} source={source} now={now} onChanged={comments.reload} />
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
