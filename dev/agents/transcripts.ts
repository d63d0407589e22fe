import { mkdirSync, writeFileSync } from 'node:fs';
import { join } from 'node:path';

export interface PastSession {
  cwd: string;
  branch: string;
  title: string;
  minutesAgo?: number;
  /** Its last answer is not finished. */
  working?: boolean;
  turns?: number;
}

/** Writes the transcript of a session of Claude Code into this home folder, for when running the tool would take too long. */
export function writeTranscript(home: string, session: PastSession): void {
  const { cwd, branch, title, minutesAgo = 0, working = false, turns = 1 } = session;
  const sessionId = crypto.randomUUID();
  const usage = { input_tokens: 1200, output_tokens: 800, cache_read_input_tokens: 41_000, cache_creation_input_tokens: 3000 };
  const answers = Array.from({ length: turns }, (_, turn) => ({
    type: 'assistant',
    sessionId,
    cwd,
    gitBranch: branch,
    timestamp: new Date(Date.now() - (minutesAgo + turns - 1 - turn) * 60_000).toISOString(),
    message: { id: `message-${turn}`, model: 'claude-sonnet-5-5', usage, stop_reason: working ? null : 'end_turn' },
  }));
  const folder = join(home, '.claude/projects', cwd.replaceAll(/\W/g, '-'));
  mkdirSync(folder, { recursive: true });
  const lines = [{ type: 'summary', summary: title }, ...answers].map(record => `${JSON.stringify(record)}\n`);
  writeFileSync(join(folder, `${sessionId}.jsonl`), lines.join(''));
}
