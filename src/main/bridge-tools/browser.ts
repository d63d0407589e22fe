// The tools that control the app's dev-server preview. They act on what the user is watching, so only MCP offers them.
import { z } from 'zod';
import type { ToolKind } from '../../contract/bridge.js';
import { BROWSER_LIMITS } from '../../contract/browser.js';
import { cut } from '../../contract/text.js';
import type { BrowserToolContext } from './browser-controller.js';
import { reportBug } from './browser-bug.js';
import { NAVIGATE_ACTIONS, validBugInput } from './browser-inputs.js';
import { text, whole } from './inputs.js';
import { source, type ToolDefinition } from './tool.js';

/**
 * The two shapes of an answer block. An image carries its bytes as base64 text in data, with the
 * format in mimeType.
 */
export type Content = { type: 'text'; text: string } | { type: 'image'; data: string; mimeType: string };

/**
 * A tool answers twice: content holds the full answer, and summary is a separate short sentence. A
 * new tool has to build both, and must keep page text, typed text and scripts out of the summary.
 */
interface BrowserToolResult {
  content: Content[];
  /** The line for the activity log. It never contains what was typed or run. */
  summary: string;
  /** The call is in the activity log already, as the record that it created. */
  recorded?: boolean;
}

export interface BrowserTool extends Pick<ToolDefinition, 'name' | 'description' | 'input'> {
  kind: ToolKind;
  /**
   * Does not parse its input. The caller must check the arguments with the tool's input schema
   * first, because the implementations rely on its types and ranges.
   */
  run(input: Record<string, unknown>, context: BrowserToolContext): Promise<BrowserToolResult>;
}

/** The names of these tools do not begin with a known verb, so each states its kind. */
const browserTool = <S extends z.ZodRawShape>(t: {
  name: string;
  kind: ToolKind;
  description: string;
  input: S;
  /**
   * The input type follows from the tool's own schema, so each run can destructure typed fields.
   * The wider signature in BrowserTool accepts it because TypeScript compares the parameters of
   * methods loosely; a function-typed property there would be refused under strict checks.
   */
  run(input: z.infer<z.ZodObject<S>>, context: BrowserToolContext): Promise<BrowserToolResult>;
}): BrowserTool => ({ ...t, input: z.object(t.input), run: t.run });

const told = (answer: string): Content[] => [{ type: 'text', text: answer }];
/**
 * Compact JSON on one line, as a text block. browser_report_bug indents its answer and therefore
 * calls told directly.
 */
const json = (answer: object) => told(JSON.stringify(answer));

const L = BROWSER_LIMITS;
/**
 * Limits the title in the log line only. The task itself gets the title as validBugInput returned
 * it.
 */
const BUG_SUMMARY_CHARS = 120;
/**
 * Words for the log line, looked up by action. An action added to NAVIGATE_ACTIONS needs an entry
 * here too.
 */
const NAVIGATED = { back: 'went back', forward: 'went forward', reload: 'reloaded' };
/**
 * Shared by click and type. The schema checks the range only: a number within it can still belong
 * to no element on the current page, which is left to the controller.
 */
const ref = whole().max(L.maxRefs).describe('Element number from browser_snapshot');

/**
 * Apart from the bug report, each run makes one call to the controller and shapes what comes back.
 * Nothing here catches errors, so a rejected call rejects run, and no summary is produced for it.
 */
export const browserTools: readonly BrowserTool[] = [
  browserTool({
    name: 'browser_open',
    kind: 'update',
    description:
      "Open a local dev server page (http(s) on localhost, 127.0.0.1 or [::1]) in the app's preview tab, reusing the open one. Other hosts are refused.",
    input: { url: text(1, L.urlChars).describe('e.g. http://localhost:5173/login') },
    async run({ url }, { browser }) {
      // The summary uses the address that open returns, not the one that was asked for.
      const page = await browser.open(url);
      return { content: json(page), summary: `Opened ${page.url} in the preview` };
    },
  }),
  browserTool({
    name: 'browser_snapshot',
    kind: 'read',
    description: `Text outline of the preview page: headings, text and interactive elements numbered [n] for browser_click and browser_type (up to ${L.maxRefs} elements, ${L.snapshotChars} characters). Numbers change after navigation, so take a new snapshot then.`,
    input: {},
    async run(_, { browser }) {
      // Inside this method text is the outline and hides the imported schema helper of that name.
      // Only the element count goes into the summary.
      const { text, refs } = await browser.snapshot();
      return { content: told(text), summary: `Read the preview page (${refs} elements)` };
    },
  }),
  browserTool({
    name: 'browser_screenshot',
    kind: 'read',
    description: `PNG screenshot of the preview page as shown (scaled to at most ${L.screenshotWidth} px wide and ${L.screenshotBytes / 1024} KB).`,
    input: {},
    async run(_, { browser }) {
      const { base64, width, height, url } = await browser.screenshot();
      const size = `${width}x${height}`;
      return {
        content: [{ type: 'image', data: base64, mimeType: 'image/png' }, ...told(`${size} ${url}`)],
        summary: `Took a screenshot of the preview (${size})`,
      };
    },
  }),
  browserTool({
    name: 'browser_click',
    kind: 'update',
    description: 'Click an element of the preview page by its number from browser_snapshot.',
    input: { ref },
    async run({ ref }, { browser }) {
      const clicked = await browser.click(ref);
      // With an empty label, && yields the empty string and the summary reads: Clicked [3] button
      // in the preview. With the label Save it reads: Clicked [3] button "Save" in the preview.
      const label = clicked.label && ` "${clicked.label}"`;
      return { content: json(clicked), summary: `Clicked [${ref}] ${clicked.tag}${label} in the preview` };
    },
  }),
  browserTool({
    name: 'browser_type',
    kind: 'update',
    description: `Type text (at most ${L.typeChars} characters) into an input, textarea or editable element by its number from browser_snapshot. clear empties it first; submit presses Enter after typing.`,
    input: { ref, text: text(0, L.typeChars), clear: z.boolean().optional(), submit: z.boolean().optional() },
    // Omitted flags become false here, so the controller gets two real booleans. The schema allows
    // empty text, which together with clear asks for a field to be emptied. The count in the
    // summary is in UTF-16 units, so one emoji counts as 2.
    async run({ ref, text, clear = false, submit = false }, { browser }) {
      const field = await browser.type(ref, text, { clear, submit });
      // The text may be a password.
      return { content: json(field), summary: `Typed ${text.length} characters into [${ref}] ${field.tag} in the preview` };
    },
  }),
  browserTool({
    name: 'browser_navigate',
    kind: 'update',
    description: 'Go back, forward or reload the preview page.',
    input: { action: z.enum(NAVIGATE_ACTIONS) },
    async run({ action }, { browser }) {
      // The enum in the schema guarantees that action has an entry in NAVIGATED. For back the
      // summary reads "Preview went back: " and the address that the controller returned.
      const page = await browser.navigate(action);
      return { content: json(page), summary: `Preview ${NAVIGATED[action]}: ${page.url}` };
    },
  }),
  browserTool({
    name: 'browser_console',
    kind: 'read',
    description: `The last console messages of the preview page (default ${L.consoleDefault}, at most ${L.consoleMax}).`,
    input: { last: whole().max(L.consoleMax).optional() },
    async run({ last }, { browser }) {
      // When last is omitted, undefined is passed on, so the default number is not filled in here.
      // With no messages the joined text is empty, and the agent gets a sentence in place of a
      // blank answer.
      const lines = await browser.consoleMessages(last);
      return {
        content: told(lines.join('\n') || 'No console messages yet.'),
        summary: `Read ${lines.length} preview console messages`,
      };
    },
  }),
  browserTool({
    name: 'browser_eval',
    kind: 'update',
    description: `Run a JavaScript expression in the preview page and return its JSON result. Off unless the user turned on "Let agents run scripts in the preview" in Settings > Agents. At most ${L.evalChars} characters.`,
    input: { expression: text(1, L.evalChars) },
    // The summary is a fixed sentence: neither the expression nor its result may reach the
    // activity log. The result goes to the agent as the text that evaluate returned.
    run: async ({ expression }, { browser }) => ({
      content: told(await browser.evaluate(expression)),
      summary: 'Ran a script in the preview',
    }),
  }),
  browserTool({
    name: 'browser_report_bug',
    kind: 'create',
    description: `File a bug task in Quorvel for the page in the preview: the description gets the page URL, the last clicked element's selector, the viewport and recent console errors, and a screenshot of the preview is attached to the task. Pass task_key to file it in that task's project (and name the task), or project_id. Title up to ${L.bugTitleChars} characters, description up to ${L.bugDescriptionChars}.`,
    input: {
      title: text(1, L.bugTitleChars),
      description: text(0, L.bugDescriptionChars).optional(),
      task_key: text(0, 64).optional().describe('Task the bug was found on: key, number or uniq id'),
      project_id: text(0, 64).optional().describe('Project uniq id or name, when there is no task'),
      source,
    },
    async run(input, context) {
      // From here on only the checked value is used, for the task as well as for the title in the
      // summary. The raw input must not be passed to reportBug.
      const bug = validBugInput(input);
      // Gets the whole context, where the other tools take just the browser from it.
      const task = await reportBug(bug, context);
      return {
        content: told(JSON.stringify(task, null, 2)),
        summary: `Reported bug "${cut(bug.title, BUG_SUMMARY_CHARS)}" from the preview`,
        recorded: true, // as the task that it created
      };
    },
  }),
];
