// The messages between the main process and our script in a window's page.
import type { ViewEvents } from '../../contract/view.js';

/** `own` marks messages of our script itself, which the page's bridge cannot send. */
export type ToNode = { n: number; channel: string; args: unknown[]; own?: boolean };
export type ToPage =
  | { answer: number; value?: unknown; error?: string }
  | { push: string; payload: unknown }
  | { view: string; event: keyof ViewEvents; detail: unknown }
  | { progress: number | null }
  | { notice: number; title: string; body: string }
  | { popup: string };

/** What an element asks of its view. */
export type ViewCall = 'load' | 'reload' | 'go' | 'mayClose' | 'run' | 'capture';

/** How the parts of our script reach the main process. */
export interface ScriptLine {
  ask(channel: string, args: unknown[]): Promise<unknown>;
  sendToMain(channel: string, ...args: unknown[]): void;
}
