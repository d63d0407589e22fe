// An agent of the user looks for disk space that can be freed, and writes a report. The app writes the agent's prompt and shows
// the report. It deletes nothing, and runs no command from the report.
import { mkdirSync } from 'node:fs';
import { lstat, readFile } from 'node:fs/promises';
import { dirname, join } from 'node:path';
import {
  OS_PLACEHOLDER,
  REPORT_PLACEHOLDER,
  TEMPLATE_MAX_LENGTH,
  templateError,
  type CleanupItem,
  type CleanupReport,
  type CleanupRisk,
  type TemplateInfo,
} from '../../contract/storage.js';
import { cut } from '../../contract/text.js';
import { recordOf } from '../../contract/values.js';
import type { Settings } from '../settings.js';

const TEMPLATE_SETTING = 'storageCleanupTemplate';

const REPORT_DIR = 'storage';
const REPORT_FILE = 'cleanup-report.json';
const REPORT_MAX_BYTES = 1024 * 1024;
const REPORT_MAX_ITEMS = 200;
const TITLE_MAX_LENGTH = 200;
const LOCATION_MAX_LENGTH = 500;
const COMMAND_MAX_LENGTH = 1000;
const NOTE_MAX_LENGTH = 500;
const RISKS: readonly CleanupRisk[] = ['low', 'medium', 'high'];
const RISK_DEFAULT = 'medium';

const DEFAULT_TEMPLATE = `You are helping me find disk space I can free on this ${OS_PLACEHOLDER} machine. This is a READ-ONLY investigation.

Rules:
- Only inspect. Never delete, move or change anything, and never run a command that frees space: no prune, rm, rmdir, trash, clean or uninstall.
- Do not run the clean-up commands that you suggest. I will review them and run them myself.
- Prefer commands that report sizes: du, docker system df, ls, and find by size or age, never with -delete or -exec rm.

Where to look, as far as these places exist:
- Caches of package managers and build tools: npm (~/.npm), Yarn and pnpm stores, pip (~/.cache/pip), uv, Cargo (~/.cargo/registry), Go modules (~/go/pkg/mod), Gradle (~/.gradle/caches), Maven (~/.m2/repository), Homebrew.
- On macOS only: Xcode's DerivedData, archives, simulators and device support.
- Cache folders of my user account, and the trash.
- Dependency and build output folders, such as node_modules, target, dist and .venv, in projects that nobody has touched for months.
- Git worktrees whose branch is merged, mostly in a folder beside the repository whose name ends in "-worktrees". Their command is git -C <repository> worktree remove <worktree>, without --force, and the note says that ignored files in it, such as .env, go too.
- Docker images, stopped containers, build cache and volumes.
- Large old downloads and disk images, only when they can clearly be had again or are out of date.

For each place that could free a meaningful amount, record the following. Skip anything under about 100 MB.
- title: a short name that a person understands
- location: the path or resource
- bytes: the size in bytes, as a number
- command: the exact command that I could run to free the space, as text only. Never execute it.
- risk: "low" for a pure cache that rebuilds itself, "medium" when rebuilding costs time or bandwidth, "high" when data could be lost
- note: one short sentence on what it is and what happens after cleaning

Write the result as JSON to ${REPORT_PLACEHOLDER} (create the folder if needed) in exactly this shape, with nothing else in the file:
{"generatedAt": "<ISO 8601 time>", "items": [{"title": "", "location": "", "bytes": 0, "command": "", "risk": "low", "note": ""}]}

Sort the items by bytes, largest first. When the file is written, say so and give a one-line summary of the total.`;

/** Shortens a text, and removes its control characters except line breaks and tabs. */
function clean(value: unknown, maxLength: number): string {
  if (typeof value !== 'string') return '';
  // oxlint-disable-next-line no-control-regex
  const printable = value.replace(/[\u0000-\u0008\u000b\u000c\u000e-\u001f\u007f]/g, '');
  return cut(printable.trim(), maxLength);
}

function cleanItem(value: unknown): CleanupItem[] {
  const { title, location, bytes, command, risk, note } = recordOf(value);
  const name = clean(title, TITLE_MAX_LENGTH);
  if (!name || typeof bytes !== 'number' || !Number.isFinite(bytes) || bytes < 0) return [];
  return [
    {
      title: name,
      location: clean(location, LOCATION_MAX_LENGTH),
      bytes: Math.floor(bytes),
      command: clean(command, COMMAND_MAX_LENGTH),
      risk: RISKS.find(known => known === risk) ?? RISK_DEFAULT,
      note: clean(note, NOTE_MAX_LENGTH),
    },
  ];
}

function isoTime(value: unknown): string | null {
  const time = new Date(typeof value === 'string' ? value : NaN);
  return Number.isNaN(time.getTime()) ? null : time.toISOString();
}

export function createStorageCleanup({ settings, dataDir }: { settings: Settings; dataDir: string }) {
  const reportPath = join(dataDir, REPORT_DIR, REPORT_FILE);

  function getTemplate(): TemplateInfo {
    const setting = settings.get(TEMPLATE_SETTING);
    const stored = typeof setting === 'string' ? setting : '';
    return {
      template: stored.trim() && !templateError(stored) ? stored : DEFAULT_TEMPLATE,
      stored,
      defaultTemplate: DEFAULT_TEMPLATE,
      maxLength: TEMPLATE_MAX_LENGTH,
      placeholder: REPORT_PLACEHOLDER,
    };
  }

  return {
    getTemplate,
    setTemplate(text: string): TemplateInfo {
      const problem = templateError(text);
      if (problem) throw new Error(problem);
      settings.set({ [TEMPLATE_SETTING]: text.trim() ? text : '' });
      return getTemplate();
    },

    cleanupPrompt(): { prompt: string; reportPath: string } {
      mkdirSync(dirname(reportPath), { recursive: true }); // so that the agent can write the file at once
      const { template } = getTemplate();
      const prompt = template.replaceAll(REPORT_PLACEHOLDER, () => reportPath).replaceAll(OS_PLACEHOLDER, process.platform);
      return { prompt, reportPath };
    },

    /** Never fails. If something is wrong with the file, the report says what. */
    async readCleanupReport(): Promise<CleanupReport> {
      const none: CleanupReport = { exists: false, generatedAt: null, mtime: null, items: [], totalBytes: 0, error: null };
      const file = await lstat(reportPath).catch(() => null);
      if (!file) return none;
      const found = { ...none, exists: true, mtime: file.mtimeMs };
      if (!file.isFile() || file.size > REPORT_MAX_BYTES)
        return { ...found, error: `The report is not a regular file under ${REPORT_MAX_BYTES} bytes.` };

      let report: unknown;
      try {
        report = JSON.parse(new TextDecoder().decode(await readFile(reportPath)));
      } catch {
        return { ...found, error: 'The report is not valid JSON.' };
      }
      const { items: listed, generatedAt } = recordOf(report);
      if (!Array.isArray(listed)) return { ...found, error: 'The report must be an object with an "items" array.' };
      const items = listed
        .flatMap(cleanItem)
        .sort((a, b) => b.bytes - a.bytes)
        .slice(0, REPORT_MAX_ITEMS);
      return {
        ...found,
        items,
        generatedAt: isoTime(generatedAt),
        totalBytes: items.reduce((sum, item) => sum + item.bytes, 0),
      };
    },
  };
}
