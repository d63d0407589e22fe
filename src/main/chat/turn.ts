// One run of an agent tool, from its start to the close of its process. Whatever happens, it sends exactly one `done`.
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
/** A PDF or a picture comes in one record, and from OpenCode again with each later message of the thread. */
const MAX_LINE_CHARS = 64 * 1024 * 1024;

/** As far as the page may lag behind: then the agent has to wait, or a flood of records would fill the memory of both. */
const MAX_UNTAKEN_EVENTS = 100;

export type Emit = (event: TurnEvent) => void;
export type OutputRecord = Record<string, unknown>;

/** Cards close as their turn ends. Anything else that came late would land in the chat's next reply. */
const PASS_AFTER_DONE: TurnEvent['type'][] = ['prompt-closed', 'commands'];

export class ChatTurn {
  /** The user stops the turn; its process is still there. */
  readonly stopping = new Signal();
  /** The process has closed; `done` has yet to be sent, if it has not been. */
  readonly closing = new Signal();
  /** The agent no longer has the session that it was to reopen, and has to be started anew. */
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
    /** Of the agent, such as "Claude Code". */
    readonly name: string,
    readonly child: ChildProcessWithoutNullStreams,
    /** What it answers settles when the page has taken the event in. */
    private readonly send: (event: TurnEvent) => unknown,
  ) {
    child.stderr.setEncoding('utf8').on('data', (text: string) => {
      this.#stderrTail = cutStart(this.#stderrTail + text, STDERR_TAIL_CHARS);
    });
    child.on('error', ({ message }) => this.emit({ type: 'done', ok: false, error: message }));
    // Not "exit": the last records may still be on their way then.
    child.on('close', (code, signal) => this.#close(code, signal));
  }

  get isDone(): boolean {
    return this.#isDone;
  }

  /** Nobody waits for an answer of the agent any more. */
  get isOver(): boolean {
    return this.#isDone || this.#isStopped;
  }

  /** The end of what the process has said on its error output. */
  get lastErrors(): string {
    return this.#stderrTail;
  }

  /** Says that the conversation goes on in a new session. */
  tellNewSession(): void {
    const text = `${this.name} could not reopen the earlier conversation, so this message starts a new one.`;
    this.emit({ type: 'notice', text });
  }

  /**
   * Another turn takes this one's place, which then ends without a `done` of its own. A conversation that came without its
   * text may belong to another login, and this one gets the text only when the user sends again.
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
    // A tool that is being stopped may still report an end in its own words.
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

  /** Hands over each line of the output that is a JSON object. The tools print warnings there too. */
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

  /** Dropped once the tool's input is closed. */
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
    if (!ok) killTree(this.child); // a tool that crashed has not ended what it started
    this.closing.emit();
    const said = `${this.#failure}\n${this.#stderrTail}`.trim();
    const ending = code === null ? `${this.name} was ended by ${signal}.` : `${this.name} exited with code ${code}.`;
    this.emit({ type: 'done', ok, error: ok ? null : said || ending });
    this.closed.emit();
  }
}
