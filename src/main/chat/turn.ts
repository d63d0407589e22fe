// One run of an agent tool, from its start until its process has closed. It sends exactly one `done`, whatever happens.
import type { ChildProcessWithoutNullStreams } from 'node:child_process';
import { STOPPED, type TurnEvent } from '../../contract/chat.js';
import { cutStart } from '../../contract/text.js';
import { parseRecord } from '../../contract/values.js';
import { readLines } from '../../system/lines.js';
import { killTree } from '../../system/process-tree.js';
import { Signal } from '../../system/signal.js';
import type { TurnRequest } from './request.js';
import { createRunawayTest } from './runaway.js';

const STDERR_TAIL_CHARS = 2000;
/** A PDF or a picture is sent in one record, and OpenCode repeats it with each later message of the thread. */
const MAX_LINE_CHARS = 64 * 1024 * 1024;

/** If the page has more events to handle than this, the agent has to wait. Otherwise both could run out of memory. */
const MAX_UNTAKEN_EVENTS = 100;

export type Emit = (event: TurnEvent) => void;
export type OutputRecord = Record<string, unknown>;

/** Cards close when their turn has ended. Any other late event would end up in the chat's next reply. */
const PASS_AFTER_DONE: TurnEvent['type'][] = ['prompt-closed', 'commands'];

export class ChatTurn {
  /** The user has stopped the turn. Its process is still running. */
  readonly stopping = new Signal();
  /** The process has closed, but `done` may not have been sent yet. */
  readonly closing = new Signal();
  /** The agent has lost the session that it was to reopen, and has to be started again. */
  readonly sessionLost = new Signal();
  /** The process has closed and `done` has been sent. */
  readonly closed = new Signal();

  #untakenEvents = 0;
  readonly #hasRunAway = createRunawayTest();
  #isDone = false;
  #isStopped = false;
  #stderrTail = '';
  /** Why the app itself has ended the process. */
  #failure = '';

  constructor(
    readonly request: TurnRequest,
    /** The agent's name, such as "Claude Code". */
    readonly name: string,
    readonly child: ChildProcessWithoutNullStreams,
    /** If this returns a promise, it resolves when the page has handled the event. */
    private readonly send: (event: TurnEvent) => unknown,
  ) {
    child.stderr.setEncoding('utf8').on('data', (text: string) => {
      this.#stderrTail = cutStart(this.#stderrTail + text, STDERR_TAIL_CHARS);
    });
    child.on('error', ({ message }) => this.emit({ type: 'done', ok: false, error: message }));
    // Not "exit", after which the last records may still arrive.
    child.on('close', (code, signal) => this.#close(code, signal));
  }

  get isDone(): boolean {
    return this.#isDone;
  }

  /** The user no longer waits for this turn. */
  get isOver(): boolean {
    return this.#isDone || this.#isStopped;
  }

  /** The end of the process's error output. */
  get lastErrors(): string {
    return this.#stderrTail;
  }

  /** Tells the user that the conversation continues in a new session. */
  tellNewSession(): void {
    const text = `${this.name} could not reopen the earlier conversation, so this message starts a new one.`;
    this.emit({ type: 'notice', text });
  }

  /**
   * Lets another turn replace this one, which then ends without a `done`. If the request has no text of the conversation, that
   * may belong to another login. So it is sent only if the user sends the message again.
   */
  loseSession(): void {
    if (this.isOver) return;
    if (!this.request.history) {
      const seen = `${this.name} does not find this conversation under the chosen login.`;
      const next = 'Choose another one in the Account menu, or send the message again to give this one the text of the thread.';
      return this.emit({ type: 'done', ok: false, error: `${seen} ${next}` });
    }
    this.tellNewSession();
    this.#isDone = true;
    this.sessionLost.emit();
  }

  emit: Emit = event => {
    if (this.#isDone && !PASS_AFTER_DONE.includes(event.type)) return;
    if (event.type !== 'done') {
      this.#deliver(event);
      if (this.#hasRunAway(event) && !this.isOver) this.#endRunaway();
      return;
    }
    this.#isDone = true;
    // A tool that is being stopped may still report another reason.
    this.#deliver(this.#isStopped ? { ...event, ok: false, error: STOPPED } : event);
  };

  #endRunaway(): void {
    const error = `${this.name} sent more than a reply can hold, so the turn was stopped. Send a message to go on.`;
    this.emit({ type: 'done', ok: false, error });
    killTree(this.child);
  }

  #deliver(event: TurnEvent): void {
    const { stdout } = this.child;
    const onTaken = () => {
      this.#untakenEvents--;
      if (this.#untakenEvents < MAX_UNTAKEN_EVENTS && stdout.isPaused()) stdout.resume();
    };
    this.#untakenEvents++;
    if (this.#untakenEvents >= MAX_UNTAKEN_EVENTS) stdout.pause();
    Promise.resolve(this.send(event)).then(onTaken, onTaken);
  }

  /** Passes on each line of the output that is a JSON object. Others are warnings of the tools. */
  readRecords(onRecord: (record: OutputRecord) => void): void {
    readLines(this.child.stdout, {
      maxChars: MAX_LINE_CHARS,
      onOverflow: () => {
        this.#failure = `${this.name} sent a message larger than 64 MB, so the turn was stopped.`;
        this.#stderrTail = '';
        killTree(this.child);
      },
      onLine(line) {
        const record = parseRecord(line);
        try {
          if (record) onRecord(record);
        } catch (error) {
          console.warn('[chat] a record of the agent was skipped', error);
        }
      },
    });
  }

  /** Ignored once the tool's input has closed. */
  writeRecord(record: object): void {
    if (this.child.stdin.writable) this.child.stdin.write(`${JSON.stringify(record)}\n`);
  }

  stop(): void {
    this.#isStopped = true;
    this.stopping.emit();
    killTree(this.child);
  }

  #close(code: number | null, signal: string | null): void {
    const ok = code === 0 && !this.#failure;
    if (!ok) killTree(this.child); // a tool that has crashed leaves its child processes running
    this.closing.emit();
    const said = `${this.#failure}\n${this.#stderrTail}`.trim();
    const ending = code === null ? `${this.name} was ended by ${signal}.` : `${this.name} exited with code ${code}.`;
    this.emit({ type: 'done', ok, error: ok ? null : said || ending });
    this.closed.emit();
  }
}
