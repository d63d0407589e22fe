/*
 * Shows the input tokens of the last turn as a ring with a figure beside it, and the details in a
 * tooltip. The share of the context window sets the length and colour of the arc, the percentage
 * and the advice to start a new chat. If the size of the window is unknown, the token count
 * replaces the percentage and the ring has no arc.
 */
import { Tooltip } from '../../../kit/tooltip.js';
import { formatTokenCount } from '../../../shared/format/format-number.js';
import type { HomeChat } from '../../../stores/chat/records.js';
import { textsOf } from '../../../stores/chat/transcript.js';

const RADIUS = 7;
/**
 * The arc is one dash of this length, about 44, shifted back by the unused share. At a ratio of
 * 0.25, an offset of about 33 leaves a quarter of the ring visible.
 */
const CIRCUMFERENCE = 2 * Math.PI * RADIUS;
const WARNING_RATIO = 0.75;
const DANGER_RATIO = 0.9;
/**
 * Finds keys such as "ALP-12", but neither "#12" nor "alp-12".
 */
const TASK_KEY_PATTERN = /\b[A-Z][A-Z0-9]*-\d+\b/;

function arcColour(ratio: number): string {
  if (ratio >= DANGER_RATIO) return 'stroke-destructive';
  return ratio >= WARNING_RATIO ? 'stroke-warning' : 'stroke-primary';
}

/** A separate component, so that the messages are searched only while the tooltip is open. */
function FirstTaskNamed({ messages }: Pick<HomeChat, 'messages'>) {
  // Takes what the user wrote and leaves out the replies, which may name many other tasks.
  const written = messages.flatMap(({ role, parts }) => (role === 'user' ? textsOf(parts) : []));
  const key = TASK_KEY_PATTERN.exec(written.join('\n'))?.[0];
  return key && <p>Task: {key}</p>;
}

/** How full the agent's context was in the last turn. */
export function ContextMeter({ chat: { usage, projectName, messages } }: { chat: HomeChat }) {
  // Zero tokens are still shown; null means that there is no count to show.
  if (!usage || usage.inputTokens === null) return null;
  const { inputTokens, outputTokens, cacheRead, contextWindow } = usage;
  // Capped, so that the arc cannot run past the full ring. An unknown window gives 0 and so no
  // warning. 150,000 of 200,000 tokens give 0.75, which is just enough for the warning colour and
  // the advice.
  const ratio = contextWindow ? Math.min(1, inputTokens / contextWindow) : 0;
  const percent = `${Math.round(ratio * 100)}%`;
  const used = formatTokenCount(inputTokens);
  const details = (
    <div className="grid gap-0.5">
      <p className="font-medium">
        {contextWindow
          ? `${used} of ${formatTokenCount(contextWindow)} tokens (${percent})`
          : `${used} tokens read in the last turn`}
      </p>
      {cacheRead !== null && cacheRead > 0 && <p>{formatTokenCount(cacheRead)} from cache</p>}
      {outputTokens !== null && <p>{formatTokenCount(outputTokens)} output tokens</p>}
      {projectName && <p>Project: {projectName}</p>}
      <FirstTaskNamed messages={messages} />
      {ratio >= WARNING_RATIO && <p>Start a new chat soon; older context will be compacted or dropped.</p>}
    </div>
  );
  return (
    <Tooltip label={details} side="top">
      <span
        role="img"
        tabIndex={0}
        aria-label={contextWindow ? `${percent} of context used` : `${used} tokens in context`}
        className="flex h-6 flex-none items-center gap-1.5 rounded-md px-1.5 text-sm text-muted-foreground tabular-nums"
      >
        <svg viewBox="0 0 16 16" fill="none" strokeWidth={2} className="size-4 -rotate-90">
          <circle cx={8} cy={8} r={RADIUS} className="stroke-edge" />
          {Boolean(contextWindow) && (
            <circle
              cx={8}
              cy={8}
              r={RADIUS}
              strokeLinecap="round"
              strokeDasharray={CIRCUMFERENCE}
              strokeDashoffset={CIRCUMFERENCE * (1 - ratio)}
              className={arcColour(ratio)}
            />
          )}
        </svg>
        <span className="@max-[260px]:hidden">{contextWindow ? percent : used}</span>
      </span>
    </Tooltip>
  );
}
