import type { TaskFileUpload } from '../../contract/data.js';
import type { NavigateAction } from './browser-inputs.js';

interface ElementInfo {
  tag: string;
  label: string;
  selector: string;
  /** The dialog that the page opened meanwhile, and that it was cancelled. */
  dialog?: string;
}

/** Controls the preview. Every method fails with one sentence for the agent. */
export interface BrowserController {
  open(url: string): Promise<{ url: string; title: string }>;
  /** The outline of the page, and the number of elements in it that have a reference. */
  snapshot(): Promise<{ text: string; refs: number }>;
  /** A PNG of the preview as it is shown. */
  screenshot(): Promise<{ base64: string; width: number; height: number; url: string }>;
  click(ref: number): Promise<ElementInfo & { url: string }>;
  type(ref: number, text: string, how: { clear: boolean; submit: boolean }): Promise<ElementInfo>;
  navigate(action: NavigateAction): Promise<{ url: string; title: string }>;
  consoleMessages(last?: number): Promise<string[]>;
  evaluate(expression: string): Promise<string>;
  bugContext(): Promise<{
    url: string;
    title: string;
    selector: string | null;
    viewport: string | null;
    errors: string[];
  }>;
}

export interface BrowserToolContext {
  browser: BrowserController;
  /** Runs another tool for the same caller. */
  runTool(name: string, input: Record<string, unknown>): Promise<unknown>;
  uploadFile(file: TaskFileUpload): Promise<unknown>;
}
