// Runs the bridge's browser tools in the preview. Each error is one sentence that tells the agent what to do next. A page can
// change the result of any script, so results are checked like other data from outside.
import { BROWSER_LIMITS, isLocalPreviewUrl } from '../../contract/browser.js';
import { sentenceOf } from '../../contract/channel.js';
import type { Push } from '../../contract/channels.js';
import { cut } from '../../contract/text.js';
import { isRecord, recordOf, textOf } from '../../contract/values.js';
import type { View } from '../../platform/platform.js';
import { within } from '../../system/signal.js';
import type { BrowserController } from '../bridge-tools/browser-controller.js';
import { validCount, validExpression, validNavigate, validRef, validText, validUrl } from '../bridge-tools/browser-inputs.js';
import { LABEL_CHARS, clickScript, evaluateScript, snapshotScript, typeScript } from './page-scripts.js';
import type { PreviewTabEntry, PreviewTabs } from './preview-tabs.js';

const NAVIGATION_TIMEOUT_MS = 15_000;
const SCRIPT_TIMEOUT_MS = 10_000;
/** A script may return before the load that it has caused begins. So the page itself waits for a moment, since it may be slow. */
const LOAD_BEGINS = 'new Promise(resolve => setTimeout(resolve, 50))';
const SUMMARY_CHARS = 160;
const TITLE_CHARS = 200;
const DIALOG_CHARS = 500;
const SCREENSHOT_SHRINK = 0.75;
const TIMED_OUT = Symbol('timed out');

const textUpTo = (value: unknown, chars: number) => cut(textOf(value), chars);
const pageInfo = ({ url, title }: View) => ({ url, title: textUpTo(title, TITLE_CHARS) });
const couldNotLoad = (url: string, reason: string) => new Error(`Could not load ${url}: ${reason}. Is the dev server running?`);

async function inTime(work: Promise<unknown>): Promise<unknown> {
  const answer = await within(SCRIPT_TIMEOUT_MS, work, TIMED_OUT);
  if (answer === TIMED_OUT) throw new Error('The page did not answer in time.');
  return answer;
}

/** Fails if the view shows the browser's error page, or has crashed. */
function assertLoaded({ failure }: View): void {
  if (failure) throw couldNotLoad(failure.url, failure.name);
}

/** The error of a script that the agent has written is passed on. */
async function runGiven(view: View, script: string): Promise<unknown> {
  assertLoaded(view);
  return inTime(view.run(script));
}

/** Reports a dialog once. It was cancelled because an agent was at work, which would otherwise think that its click did nothing. */
function dialogOf(view: View) {
  const text = view.cancelledDialog;
  view.cancelledDialog = '';
  return text && { dialog: `The page showed a dialog, which was cancelled: ${textUpTo(text, DIALOG_CHARS)}` };
}

/** The app's own scripts fail only if their page has gone, or is not there yet. */
async function runScript(view: View, script: string, options?: { click: boolean }): Promise<unknown> {
  assertLoaded(view);
  const answer = view.run(script, options).catch(() => {
    throw new Error('The page was loading anew. Take a new browser_snapshot.');
  });
  return inTime(answer);
}

async function settled(view: View): Promise<void> {
  const begun = view.run(LOAD_BEGINS).catch(() => {}); // fails if the page has gone by then
  await within(SCRIPT_TIMEOUT_MS, begun, null);
  if (!view.loading) return;
  let off = () => {};
  const stopped = new Promise<void>(resolve => {
    off = view.onStopped(resolve);
  });
  await within(NAVIGATION_TIMEOUT_MS, stopped, null);
  off();
}

/** Tries again after a load: while a page loads, there is nothing to read, and the load ends a running script. */
async function readPage(view: View): Promise<unknown> {
  assertLoaded(view);
  const answer = await inTime(view.run(snapshotScript()).catch(() => null));
  if (answer) return answer;
  await settled(view);
  return runScript(view, snapshotScript());
}

async function loaded(url: string, loading: Promise<void>): Promise<void> {
  const failure = await within(NAVIGATION_TIMEOUT_MS, loading.catch(sentenceOf), 'timed out');
  if (failure) throw couldNotLoad(url, failure);
}

function elementResult(ref: number, answer: unknown) {
  if (!isRecord(answer) || answer['missing'])
    throw new Error(`Element [${ref}] is not on the page any more. Take a new browser_snapshot.`);
  const tag = textUpTo(answer['tag'], 40);
  if (answer['disabled']) throw new Error(`Element [${ref}] is disabled.`);
  if (answer['notTypable']) throw new Error(`Element [${ref}] (${tag}) cannot be typed into.`);
  return { tag, label: textUpTo(answer['label'], LABEL_CHARS), selector: textUpTo(answer['selector'], 300) };
}

async function captureWithinLimits(view: View) {
  const { screenshotWidth, screenshotMinWidth, screenshotBytes } = BROWSER_LIMITS;
  let picture = await view.capture({ maxWidth: screenshotWidth });
  while (picture && picture.png.length > screenshotBytes) {
    if (picture.width <= screenshotMinWidth) throw new Error('The screenshot is too large even after scaling down.');
    picture = await view.capture({ maxWidth: Math.max(screenshotMinWidth, Math.floor(picture.width * SCREENSHOT_SHRINK)) });
  }
  if (!picture) throw new Error('The preview has nothing to capture. Ask the user to show the preview tab.');
  return picture;
}

export interface BrowserAgentOptions {
  tabs: PreviewTabs;
  /** The terminal in which the agent runs; empty outside the app's terminals. */
  terminal: string;
  push: Push;
  evalEnabled: () => boolean;
}

export function createBrowserAgent({ tabs, terminal, push, evalEnabled }: BrowserAgentOptions): BrowserController {
  /** Returns the tab on which the agent acts, and shows there what the agent is about to do. */
  function begin(summary: string, options?: { anyAddress: boolean }): PreviewTabEntry {
    const tab = tabs.target(terminal, options);
    void push('browser:activity', { tabId: tab.tabId, summary: cut(summary, SUMMARY_CHARS), at: Date.now(), stopped: false });
    return tab;
  }

  /** Waits for the end of a load, and returns where it has led. */
  async function arrival(view: View) {
    await settled(view);
    assertLoaded(tabs.target(terminal, { anyAddress: true }).view);
    return pageInfo(tabs.target(terminal).view);
  }

  return {
    async open(given) {
      const url = validUrl(given, isLocalPreviewUrl);
      if (!tabs.previewOf(terminal)) {
        await tabs.requestPreviewTab(terminal, url);
        return arrival(begin(`Opened ${url}`, { anyAddress: true }).view);
      }
      const { view } = begin(`Opening ${url}`, { anyAddress: true });
      await loaded(url, view.load(url));
      return arrival(view);
    },

    async navigate(given) {
      const action = validNavigate(given);
      const { view } = begin(action === 'reload' ? 'Reloading' : `Going ${action}`);
      const step = action === 'back' ? -1 : 1;
      if (action !== 'reload' && !view.canGo(step)) throw new Error(`There is no page to go ${action} to.`);
      await loaded(view.url, action === 'reload' ? view.reload() : view.go(step));
      return arrival(view);
    },

    async snapshot() {
      const { view } = begin('Reading the page');
      const { title, text, refs: count, truncated } = recordOf(await readPage(view));
      const refs = Number.isInteger(count) ? Math.min(Number(count), BROWSER_LIMITS.maxRefs) : 0;
      const late = dialogOf(view); // the page may have opened it some time after the click
      const lines = [`Page: ${textUpTo(title, TITLE_CHARS)}`, `URL: ${view.url}`, `Elements: ${refs}`];
      lines.push(...(late ? [late.dialog] : []), '');
      lines.push(textUpTo(text, BROWSER_LIMITS.snapshotChars) || '(no visible content)');
      if (truncated) lines.push('[outline cut at the size limit]');
      return { text: lines.join('\n'), refs };
    },

    async click(given) {
      const ref = validRef(given);
      const tab = begin(`Clicking [${ref}]`);
      const answer = await runScript(tab.view, clickScript(ref), { click: true });
      const element = elementResult(ref, answer);
      tab.lastSelector = element.selector;
      tab.viewport = textUpTo(recordOf(answer)['viewport'], 20) || tab.viewport;
      const { url } = await arrival(tab.view);
      return { ...element, url, ...dialogOf(tab.view) };
    },

    async type(givenRef, givenText, how) {
      const [ref, text] = [validRef(givenRef), validText(givenText)];
      const tab = begin(`Typing ${text.length} characters into [${ref}]`);
      const element = elementResult(ref, await runScript(tab.view, typeScript(ref, text, how), { click: true }));
      tab.lastSelector = element.selector;
      if (how.submit) await arrival(tab.view);
      return { ...element, ...dialogOf(tab.view) };
    },

    async consoleMessages(last) {
      const count = validCount(last);
      const entries = begin('Reading the console').consoleLog.slice(-count);
      return entries.map(({ level, text, source, line }) => `[${level}] ${text}${source && ` (${source}:${line})`}`);
    },

    async screenshot() {
      const { view } = begin('Taking a screenshot');
      const { png, width, height } = await captureWithinLimits(view);
      return { base64: Buffer.from(png).toString('base64'), width, height, url: view.url };
    },

    async evaluate(given) {
      if (!evalEnabled())
        throw new Error(
          'browser_eval is off. The user can turn on "Let agents run scripts in the preview" in Settings > Agents.',
        );
      const script = evaluateScript(validExpression(given));
      return textUpTo(await runGiven(begin('Running a script').view, script), BROWSER_LIMITS.evalResultChars);
    },

    async bugContext() {
      const { view, consoleLog, lastSelector, viewport } = begin('Reporting a bug');
      const errors = consoleLog.filter(entry => entry.level === 'error').slice(-BROWSER_LIMITS.bugConsoleErrors);
      return { ...pageInfo(view), selector: lastSelector, viewport, errors: errors.map(entry => entry.text) };
    },
  };
}
