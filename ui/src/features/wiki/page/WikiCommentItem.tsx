/*
 * Renders one comment with its reactions and the buttons to resolve or reopen it. The parent owns
 * the comment: an action is sent to the server first, then the saved fields go up through
 * onChanged, and the item looks different once the parent passes the changed comment down. The
 * body is not rendered by React but put into its element by showWikiBody. Resolving and reacting
 * have separate savers, so that one does not show the other as busy.
 */
import { useLayoutEffect, useRef, useState, type MouseEvent } from 'react';
import { Check, RotateCcw, SmilePlus } from 'lucide-react';
import type { Source } from '../../../api/source.js';
import type { WikiComment } from '../../../api/wiki-records.js';
import { reactToWikiComment, setWikiCommentResolved } from '../../../api/wiki-teamwork.js';
import { FilterChip } from '../../../kit/chips.js';
import { cx } from '../../../kit/cx.js';
import { IconButton } from '../../../kit/icon-button.js';
import { Popover, PopoverContent, PopoverTrigger } from '../../../kit/popover.js';
import { useSaving } from '../../../shared/fields/use-saving.js';
import { loadWikiImages } from '../content/images.js';
import { showWikiBody } from '../content/show-wiki-body.js';
import { WikiTime } from '../WikiTime.js';

/**
 * Only what the picker offers. The chips come from the comment's own reactions and may show
 * others.
 */
const REACTION_EMOJI = ['👍', '❤️', '🎉', '👀', '✅'];

/**
 * The open state is held here, and not left to the popover, so that picking an emoji can close it.
 */
function ReactionPicker({ busy, onPick }: { busy: boolean; onPick: (emoji: string) => void }) {
  const [open, setOpen] = useState(false);
  // Closes first and does not wait for the server; the button then shows that the reaction is
  // being saved.
  const pick = (emoji: string) => {
    setOpen(false);
    onPick(emoji);
  };
  return (
    <Popover open={open} onOpenChange={setOpen}>
      <PopoverTrigger asChild>
        <IconButton size="sm" label="Add reaction" icon={<SmilePlus />} busy={busy} />
      </PopoverTrigger>
      <PopoverContent aria-label="Reactions" className="flex gap-0.5 p-1">
        {REACTION_EMOJI.map(emoji => (
          <button
            key={emoji}
            type="button"
            aria-label={`React with ${emoji}`}
            className="size-7 rounded-md text-lg hover:bg-hover"
            onClick={() => pick(emoji)}
          >
            {emoji}
          </button>
        ))}
      </PopoverContent>
    </Popover>
  );
}

/** Links in comments lead nowhere. */
function ignoreLinks(event: MouseEvent): void {
  // The click may land on something inside the link, such as bold text, so the ancestors are
  // searched too.
  if ((event.target as Element).closest('a')) event.preventDefault();
}

interface WikiCommentItemProps {
  comment: WikiComment;
  source: Source;
  now: number;
  /** Called with what the server has saved. */
  onChanged: (id: number, saved: Partial<WikiComment>) => void;
}

export function WikiCommentItem({ comment, source, now, onChanged }: WikiCommentItemProps) {
  const { id, author, created, is_resolved, anchor_text, body, reactions } = comment;
  const text = useRef<HTMLDivElement>(null);
  // A layout effect runs before the browser paints. It depends on the body and not on the whole
  // comment, so a new reaction does not build the body again. What showWikiBody returns is handed
  // to React as the effect's result.
  useLayoutEffect(() => showWikiBody(text.current!, body, { source }, loadWikiImages), [body, source]);
  const [isResolving, saveResolved] = useSaving();
  // A second click takes the reaction back, so a double click must not send two.
  const [isReacting, saveReaction] = useSaving();
  const resolve = () =>
    saveResolved(async () => {
      // A failure throws here, so the parent is not told and the comment keeps its state. Both
      // lines use is_resolved from the render that was clicked, so what is reported matches what
      // was sent.
      await setWikiCommentResolved(id, !is_resolved, source);
      onChanged(id, { is_resolved: !is_resolved });
    });
  // Serves the picker and the chips alike. The server's answer replaces the whole list of
  // reactions, so no count is worked out here.
  const react = (emoji: string) =>
    saveReaction(async () => onChanged(id, { reactions: await reactToWikiComment(id, emoji, source) }));
  return (
    <article
      data-row
      aria-label={`Comment by ${author}`}
      className={cx('flex flex-col gap-1.5 border-b p-3', is_resolved && 'text-muted-foreground')}
    >
      <header className="flex items-center gap-2">
        <span className="truncate font-medium">{author}</span>
        <WikiTime at={created} now={now} className="flex-none text-sm text-muted-foreground" />
        <IconButton
          size="sm"
          className="ml-auto"
          label={is_resolved ? 'Reopen' : 'Resolve'}
          aria-label={is_resolved ? 'Reopen comment' : 'Resolve comment'}
          icon={is_resolved ? <RotateCcw /> : <Check />}
          busy={isResolving}
          onClick={resolve}
        />
      </header>
      {anchor_text && (
        <blockquote dir="auto" className="border-l-2 border-edge pl-2 text-muted-foreground select-text">
          {anchor_text}
        </blockquote>
      )}
      <div ref={text} dir="auto" className="wiki-body wiki-comment markup" onClick={ignoreLinks} onAuxClick={ignoreLinks} />
      <footer className="flex flex-wrap items-center gap-1">
        {reactions.map(({ emoji, count, mine }) => (
          <FilterChip key={emoji} active={mine} count={count} onClick={() => react(emoji)}>
            {emoji}
          </FilterChip>
        ))}
        <ReactionPicker busy={isReacting} onPick={react} />
      </footer>
    </article>
  );
}
