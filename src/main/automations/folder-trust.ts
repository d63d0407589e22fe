// Agent tools ask whether to trust a folder the first time they start in it, and an unattended run would stop there. So the app
// writes the entry that the tool itself writes after a yes, but only for the folder that the user has linked to the project.
import { existsSync, mkdirSync, readFileSync, statSync } from 'node:fs';
import { dirname, isAbsolute, join, resolve } from 'node:path';
import { setImmediate as nextTurn } from 'node:timers/promises';
import { parse } from 'smol-toml';
import { agentHas, type AgentWith } from '../../contract/agent-tools.js';
import { isRecord, recordOf } from '../../contract/values.js';
import { isInside } from '../../system/inside.js';
import { isFolder } from '../../system/is-folder.js';
import { realPath } from '../../system/real-path.js';
import { writeWhole } from '../../system/write-file.js';
import { CLAUDE_TRUST_KEY, CODEX_TRUSTED, claudeConfigFile, codexConfigFile } from '../agents/trusted-folders.js';

const TRUST_DEADLINE_MS = 1500;
const CURSOR_TRUST_FILE = '.workspace-trusted';

/** `skipped`: no entry is needed, or the user has said no. `refused`: the folder or the format of the tool's file does not allow it. */
type Outcome = 'written' | 'unchanged' | 'skipped' | 'refused' | 'expired' | 'failed';

interface TrustRequest {
  toolId: string;
  folder: string;
  linkedFolder: string | undefined;
  env: NodeJS.ProcessEnv;
  home: string;
  deadlineMs?: number;
}

/** The real path to trust. Trust covers everything below a folder, so the home folder and its parents never get it. */
function trustableFolder(folder: string, linkedFolder: string | undefined, home: string): string | null {
  if (!linkedFolder || !isAbsolute(folder) || !isAbsolute(linkedFolder) || !isFolder(folder)) return null;
  const real = realPath(folder);
  const isTooWide = dirname(real) === real || isInside(realPath(resolve(home)), real);
  return real === realPath(linkedFolder) && !isTooWide ? real : null;
}

/** Replaces the file's contents. A link stays a link, and the file keeps its mode. */
function writeAtomically(file: string, contents: string): 'written' {
  const target = realPath(file);
  writeWhole(target, contents, (statSync(target, { throwIfNoEntry: false })?.mode ?? 0o600) & 0o777);
  return 'written';
}

const isMissing = (error: unknown) => (error as NodeJS.ErrnoException).code === 'ENOENT';

function trustClaudeFolder(file: string, pathForms: string[]): Outcome {
  let config: unknown;
  try {
    config = JSON.parse(readFileSync(file, 'utf8'));
  } catch (e) {
    return isMissing(e) ? 'skipped' : 'refused';
  }
  if (!isRecord(config)) return 'refused';
  const { projects = {} } = config;
  if (!isRecord(projects)) return 'refused';
  const answers = pathForms.map(path => recordOf(projects[path])[CLAUDE_TRUST_KEY]);
  if (answers.includes(true)) return 'unchanged';
  if (answers.includes(false)) return 'skipped';
  for (const path of pathForms) projects[path] = { ...recordOf(projects[path]), [CLAUDE_TRUST_KEY]: true };
  return writeAtomically(file, `${JSON.stringify({ ...config, projects }, null, 2)}\n`);
}

const tomlString = (text: string): string =>
  // oxlint-disable-next-line no-control-regex
  text.replace(/[\\"]/g, '\\$&').replace(/[\0-\x1f\x7f]/g, char => `\\u${char.charCodeAt(0).toString(16).padStart(4, '0')}`);

function trustCodexFolder(file: string, folder: string): Outcome {
  let text = '';
  try {
    text = readFileSync(file, 'utf8');
  } catch (e) {
    if (!isMissing(e)) return 'refused';
    if (!isFolder(dirname(file))) return 'skipped';
  }
  const table = `projects."${tomlString(folder)}"`;
  if (text.includes(table) || text.includes(`projects.'${folder}'`)) return 'unchanged';
  const before = !text || text.endsWith('\n\n') ? text : text.replace(/\n?$/, '\n\n');
  const contents = `${before}[${table}]\ntrust_level = "${CODEX_TRUSTED}"\n`;
  try {
    parse(contents);
  } catch {
    // The file lists this folder or its projects in another form. With these lines added, Codex could not read it, and would not
    // start.
    return 'refused';
  }
  return writeAtomically(file, contents);
}

const cursorSlug = (folder: string) => folder.replace(/^[\\/]+/, '').replace(/[\\/:*?"<>|]+/g, '-');

function trustCursorFolder(file: string, folder: string, home: string): Outcome {
  if (existsSync(file)) return 'unchanged';
  if (!isFolder(join(home, '.cursor'))) return 'skipped';
  mkdirSync(dirname(file), { recursive: true });
  return writeAtomically(file, JSON.stringify({ trustedAt: new Date().toISOString(), workspacePath: folder }));
}

type EntryOf = (request: TrustRequest, real: string) => { file: string; write(file: string): Outcome };

/** Where each tool stores the user's answer; null for a tool that asks no such question. */
const entries: Record<AgentWith<'promptArg'>, EntryOf | null> = {
  claude: (request, real) => ({
    file: claudeConfigFile(request),
    write: file => trustClaudeFolder(file, [real, resolve(request.folder)]),
  }),
  codex: (request, real) => ({
    file: codexConfigFile(request),
    write: file => trustCodexFolder(file, real),
  }),
  cursor: ({ home }, real) => ({
    file: join(home, '.cursor/projects', cursorSlug(real), CURSOR_TRUST_FILE),
    write: file => trustCursorFolder(file, real, home),
  }),
  opencode: null,
};

/** Never fails. Without the entry, the agent asks as usual. */
export async function trustAutomationFolder(request: TrustRequest): Promise<{ outcome: Outcome; file: string | null }> {
  const { toolId, folder, linkedFolder, home, deadlineMs = TRUST_DEADLINE_MS } = request;
  const real = trustableFolder(folder, linkedFolder, home);
  if (!real) return { outcome: 'refused', file: null };
  const deadline = performance.now() + deadlineMs;
  await nextTurn();
  if (performance.now() >= deadline) return { outcome: 'expired', file: null };

  const entry = agentHas(toolId, 'promptArg') && entries[toolId]?.(request, real);
  if (!entry) return { outcome: 'skipped', file: null };
  const { file } = entry;
  try {
    const outcome = entry.write(file);
    if (outcome === 'written') console.log(`[folder-trust] trusted ${real} for ${toolId} in ${file}`);
    return { outcome, file };
  } catch (e) {
    console.warn('[folder-trust] could not write trust entry', (e as Error).message);
    return { outcome: 'failed', file };
  }
}
