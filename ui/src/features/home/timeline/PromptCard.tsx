// The cards by which an agent asks for a permission or asks a question.
import { memo, useState, type ReactNode, type SubmitEvent } from 'react';
import { Check, ChevronRight, MessageCircleQuestion, ShieldQuestion } from 'lucide-react';
import { MAX_ANSWER_CHARS, type PromptAnswer, type PromptOutcome, type PromptQuestion } from '#contract/chat.js';
import { taskKeyOf } from '#contract/task.js';
import { cut, lengthProblem, withVisibleControls } from '#contract/text.js';
import { useAnswer } from '../../../api/answer.js';
import { projectOfNumber } from '../../../api/projects.js';
import { fetchTaskDetail } from '../../../api/tasks.js';
import { Badge } from '../../../kit/badge.js';
import { Button } from '../../../kit/button.js';
import { cx } from '../../../kit/cx.js';
import { TextField } from '../../../kit/text-field.js';
import { findChat } from '../../../stores/chat/chat-store.js';
import { useHomeChat } from '../../../stores/chat/home-chat.js';
import type { ApprovalPrompt, PromptPart, QuestionPrompt } from '../../../stores/chat/records.js';
import { answerDraft } from '../../../stores/chat/thread-drafts.js';
import { useDraft } from '../../../stores/drafts.js';
import { approvalToolLabel } from '../../../stores/chat/tool-summaries.js';
import { focusMessageBox } from '../composer/message-box.js';
import { useWorkbench } from '../../../stores/workbench.js';

/**
 * There is no label for "pending", since ActionsOrOutcome returns the buttons before it looks
 * here. The Record type makes a new outcome without a label a type error.
 */
const PROMPT_OUTCOME_LABELS: Record<PromptOutcome, string> = {
  allowed: 'Allowed once',
  always: 'Allowed for the rest of this chat',
  denied: 'Denied',
  answered: 'Answered',
  expired: 'No longer waiting',
};

interface CardProps<Prompt> {
  /**
   * The same object as part.prompt, but already narrowed to the kind of prompt that the card can
   * show.
   */
  prompt: Prompt;
  part: PromptPart;
  /**
   * An answer is on its way. The buttons are disabled meanwhile, so that it is not sent twice.
   */
  sending: boolean;
  onAnswer: (answer: PromptAnswer) => void;
}

/** Only an open card has a colour. */
const Frame = ({ label, icon, waits, children }: { label: string; icon: ReactNode; waits: boolean; children: ReactNode }) => (
  <div
    role="group"
    aria-label={label}
    className={cx('flex gap-2 rounded-lg border px-3 py-2.5', waits && 'border-warning/45 bg-warning/6')}
  >
    <span className={cx('flex h-5 items-center', waits ? 'text-warning-text' : 'text-muted-foreground')}>{icon}</span>
    <div className="min-w-0 flex-1">{children}</div>
  </div>
);

/** The buttons while the card is open, and then its result. */
function ActionsOrOutcome({ part: { state, answer }, children }: { part: PromptPart; children: ReactNode }) {
  // This check also narrows the state to a PromptOutcome, which the lookup of the label needs.
  if (state === 'pending') return children;
  return (
    <p
      className={cx(
        'min-w-0 text-sm wrap-anywhere select-text',
        (state === 'denied' || state === 'expired') && 'text-muted-foreground',
      )}
    >
      {PROMPT_OUTCOME_LABELS[state]}
      {answer && `: ${answer}`}
    </p>
  );
}

/**
 * A project can be given by its number or by its uniqId. An id such as "12" is first looked up by
 * number, and the result is then compared with the uniqId of the projects in the workbench. An id
 * such as "ab1" is compared directly. Without a match there is no label, and the caller falls back
 * to another text.
 */
function useProjectLabel({ record, source }: ApprovalPrompt): string | undefined {
  const id = record?.kind === 'Project' ? record.id : '';
  const findByNumber = () => projectOfNumber(Number(id), source);
  // For an id that is not made of digits only, false is passed instead of a function, so
  // projectOfNumber is not called.
  const numbered = useAnswer(/^\d+$/.test(id) && findByNumber, [id, source]).value;
  const project = useWorkbench(({ projects }) => projects.find(({ uniqId }) => uniqId === (numbered ?? id)));
  return project && `Project ${project.name}`;
}

/** Both servers may have a task with this number, so the title is loaded only if the call names its server. */
function useTaskLabel({ record, source }: ApprovalPrompt): string | undefined {
  const { kind = '', id = '' } = record ?? {};
  // Without the test for digits, Number(id) could be NaN and end up in the request.
  const isNumbered = ['Task', 'Epic'].includes(kind) && /^\d+$/.test(id);
  // The label has the task's key, not the id from the call: in the test, the id 51 with the case
  // number 3 becomes "Task #3" and the title.
  const task = useAnswer(isNumbered && source ? () => fetchTaskDetail(Number(id), source) : null, [id, source]).value;
  return task && `${kind} ${taskKeyOf(task)} ${task.title}`;
}

/** Agents use a record's id or number, so the user sees its name. */
function useTargetLabel(prompt: ApprovalPrompt): string {
  // Both hooks run for each prompt, since React needs the same hooks in each render. At most one
  // gives a label, because a record has one kind. The target from the prompt is shown until a name
  // has arrived, and stays if none can be found.
  const project = useProjectLabel(prompt);
  const task = useTaskLabel(prompt);
  // Control characters are made visible, so that a title with a right-to-left override cannot
  // change how the text reads that the user is about to allow.
  return withVisibleControls(project ?? task ?? prompt.target ?? '');
}

/**
 * The card asks for one of three decisions: allow, always or deny. The description and the detail
 * come with the prompt and are shown with visible control characters, like the target. The buttons
 * go to ActionsOrOutcome as children, which replaces them with the result once the state is no
 * longer "pending".
 */
function ApprovalCard({ prompt, part, sending, onAnswer }: CardProps<ApprovalPrompt>) {
  const { tool, description, detail } = prompt;
  const target = useTargetLabel(prompt);
  const [open, setOpen] = useState(false);
  const label = approvalToolLabel(tool);
  return (
    <Frame label={`Approval: ${label}`} icon={<ShieldQuestion />} waits={part.state === 'pending'}>
      <h3 className="font-medium wrap-anywhere">Allow {label}?</h3>
      {/* On a separate line, since the name appears later than the buttons, and would move them. */}
      {target && <Badge title={target}>{target}</Badge>}
      <p dir="auto" className="wrap-anywhere text-muted-foreground select-text">
        {withVisibleControls(description)}
      </p>
      <Button
        kind="quiet"
        size="sm"
        aria-expanded={open}
        icon={<ChevronRight className={cx('size-3 transition-transform', open && 'rotate-90')} />}
        onClick={() => setOpen(!open)}
        className="-ml-2 mt-1"
      >
        Details
      </Button>
      {open && (
        <pre className="mt-2 max-h-48 overflow-y-auto rounded-md border bg-background px-3 py-2 font-mono text-sm wrap-anywhere whitespace-pre-wrap">
          {withVisibleControls(detail)}
        </pre>
      )}
      <div className="mt-2 flex flex-wrap items-center gap-1.5">
        <ActionsOrOutcome part={part}>
          <Button kind="primary" disabled={sending} onClick={() => onAnswer({ decision: 'allow' })}>
            Allow once
          </Button>
          <Button disabled={sending} onClick={() => onAnswer({ decision: 'always' })}>
            Always for this chat
          </Button>
          <Button disabled={sending} onClick={() => onAnswer({ decision: 'deny' })}>
            Deny
          </Button>
        </ActionsOrOutcome>
      </div>
    </Frame>
  );
}

/**
 * What the user has entered for one question. The replies have the same order as the questions and
 * are matched by position.
 */
interface Reply {
  /** In the order in which they were clicked. */
  picks: readonly string[];
  /** If there is a typed text, it is used instead of the picks. */
  typed: string;
}

/**
 * The picks B and A with a typed text of spaces give "B, A", while a typed " Soon " gives "Soon".
 * With neither, the result is empty and thus falsy, which keeps the send button disabled. Only the
 * joined picks are cut to the limit. For a typed text, the field shows a problem instead.
 */
const answerOf = ({ picks, typed }: Reply) => typed.trim() || cut(picks.join(', '), MAX_ANSWER_CHARS);

interface QuestionFieldProps {
  question: PromptQuestion;
  reply: Reply;
  disabled: boolean;
  onChange: (reply: Reply) => void;
}

/**
 * The field has no state of its own. Each change passes a complete new reply to onChange, with the
 * picks and the typed text together, so that changing one keeps the other.
 */
function QuestionField({ question: { question, header, options, multiSelect }, reply, disabled, onChange }: QuestionFieldProps) {
  const { picks, typed } = reply;
  function pick(label: string) {
    // With B picked, a click on A gives B, A, and another click on B leaves A. With a single
    // choice the clicked label replaces the others, so a second click on it does not remove it.
    const toggled = picks.includes(label) ? picks.filter(other => other !== label) : [...picks, label];
    onChange({ typed, picks: multiSelect ? toggled : [label] });
  }
  return (
    <fieldset className="mt-2 min-w-0">
      <legend dir="auto" className="wrap-anywhere select-text">
        {header && <span className="block text-xs font-medium text-muted-foreground">{header}</span>}
        {question}
      </legend>
      <div className="my-1.5 flex flex-wrap gap-1.5">
        {options.map(({ label, description }, index) => {
          // A typed text takes the place of the picks in answerOf, so a picked option loses its
          // colour meanwhile. It remains pressed, and counts again when the text is cleared.
          const counts = picks.includes(label) && !typed.trim();
          return (
            <button
              key={index}
              type="button"
              disabled={disabled}
              title={description || undefined}
              aria-pressed={picks.includes(label)}
              onClick={() => pick(label)}
              className={cx(
                'flex min-h-7 items-center gap-1.5 rounded-md border px-2.5 py-[3px] text-left wrap-anywhere transition-colors disabled:opacity-45',
                counts ? 'border-transparent bg-primary text-primary-foreground' : 'border-edge bg-raised enabled:hover:bg-muted',
              )}
            >
              {multiSelect && <Check className={cx('size-3', !counts && 'opacity-25')} />}
              {label}
            </button>
          );
        })}
      </div>
      <TextField
        aria-label="Or type your own answer"
        placeholder="Or type your own answer"
        problem={disabled ? null : lengthProblem('the answer', typed, MAX_ANSWER_CHARS)}
        disabled={disabled && !typed}
        readOnly={disabled} // read-only instead of disabled, so that the text can still be copied
        className={cx(disabled && '[&>input]:text-muted-foreground')}
        value={typed}
        onChange={event => onChange({ picks, typed: event.target.value })}
      />
    </fieldset>
  );
}

/**
 * The replies are kept as a draft under draftKey instead of in the component's state.
 * useUnsentAnswer in messages.tsx looks for the same key to find a card with an unsent text, so
 * both have to build it with answerDraft. A change to one question replaces the reply at its
 * position in a copy of the list.
 */
function QuestionCard({
  draftKey,
  prompt: { questions },
  part,
  sending,
  onAnswer,
}: CardProps<QuestionPrompt> & { draftKey: string }) {
  const [replies, setReplies] = useDraft<readonly Reply[]>(
    draftKey,
    questions.map(() => ({ picks: [], typed: '' })),
  );
  const waits = part.state === 'pending';
  // Without preventDefault, the browser would submit the form itself and load a page. The check is
  // needed because Enter in a text field can submit a form that no longer has a submit button, as
  // is the case once the card is closed.
  function send(event: SubmitEvent) {
    event.preventDefault();
    // The text of a question is the key of its answer, so the questions of one card need different
    // texts. Object.fromEntries creates own properties, so even a question called "__proto__"
    // keeps its answer.
    if (waits) onAnswer({ answers: Object.fromEntries(questions.map(({ question }, at) => [question, answerOf(replies[at]!)])) });
  }
  return (
    <Frame label="Question from the agent" icon={<MessageCircleQuestion />} waits={waits}>
      <form onSubmit={send}>
        <h3 className="font-medium">The agent has a question</h3>
        {questions.map((question, at) => (
          <QuestionField
            key={question.question}
            question={question}
            reply={replies[at]!}
            disabled={!waits || sending}
            onChange={reply => setReplies(replies.with(at, reply))}
          />
        ))}
        <div className="mt-3 flex gap-1.5">
          <ActionsOrOutcome part={part}>
            <Button kind="primary" type="submit" disabled={sending || !replies.every(answerOf)}>
              Send answer
            </Button>
            <Button disabled={sending} onClick={() => onAnswer({ decision: 'deny' })}>
              Skip
            </Button>
          </ActionsOrOutcome>
        </div>
      </form>
    </Frame>
  );
}

/**
 * Holds what both kinds of card share: the sending state and the way an answer gets to the store.
 * The kind of the prompt decides which card is shown.
 */
export const PromptCard = memo(function PromptCard({ chatId, part }: { chatId: string; part: PromptPart }) {
  const [sending, setSending] = useState(false);
  function onAnswer(answer: PromptAnswer) {
    // The store is read at the time of the click instead of with a hook, so changes elsewhere in
    // it do not render the card again.
    const store = useHomeChat.getState();
    setSending(true);
    // The buttons are released whether the call succeeds or fails. Whether the card is still open
    // depends on part.state, not on this.
    void store.answerPrompt(chatId, part.id, answer).finally(() => setSending(false));
    // The clicked button is disabled now and disappears when the card closes, so the focus moves
    // to the message box without waiting for the result.
    focusMessageBox(findChat(store, chatId)?.side);
  }
  const { prompt } = part;
  const card = { part, sending, onAnswer };
  return prompt.kind === 'question' ? (
    <QuestionCard draftKey={answerDraft(chatId, part.id)} prompt={prompt} {...card} />
  ) : (
    <ApprovalCard prompt={prompt} {...card} />
  );
});
