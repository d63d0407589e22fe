// A stand-in for an agent tool, for what no real one does on demand: a crash, silence, broken output.
import { appendFileSync, existsSync, mkdirSync, readFileSync, writeFileSync } from 'node:fs';
import { join } from 'node:path';
import { fileURLToPath } from 'node:url';

export type ToolStep =
  /** One line of JSON. */
  | { print: object }
  /** The same line again and again, without end. */
  | { repeat: object }
  | { raw: string }
  | { bytes: number[] }
  | { stderr: string }
  /** Waits until this text has arrived on its input. */
  | { until: string }
  | { pause: number }
  | { exit: number }
  /** The child ignores SIGTERM. */
  | { act: 'ignore SIGTERM' | 'start a child' | 'stay' | 'print without end' };

interface ToolStart {
  args: string[];
  env: Record<string, string>;
  cwd: string;
  pid: number;
}

// The build copies only TypeScript, so the compiled module looks among the sources.
const MAIN = fileURLToPath(new URL('scripted-tool-main.js', import.meta.url.replace('/build/dev/agents/', '/dev/agents/')));

const textIn = (file: string) => (existsSync(file) ? readFileSync(file, 'utf8') : '');
const wholeLinesIn = (file: string) => textIn(file).split('\n').slice(0, -1);

export type ScriptedTool = ReturnType<typeof scriptedTool>;

/** Installs the tool as `command`, where a login shell with this home folder finds it. After its script, it exits when its input ends. */
export function scriptedTool(home: string, command: string, ...script: ToolStep[]) {
  const folder = join(home, 'scripted-tools');
  const path = join(folder, command);
  if (mkdirSync(folder, { recursive: true })) appendFileSync(join(home, '.profile'), `export PATH='${folder}':/usr/bin:/bin\n`);
  writeFileSync(path, `#!/bin/sh\nexec '${process.execPath}' '${MAIN}' "$0" "$@"\n`, { mode: 0o755 });
  /** Sets the script for its next starts. */
  const play = (...steps: ToolStep[]) => writeFileSync(`${path}.script`, JSON.stringify(steps));
  play(...script);
  return {
    path,
    play,
    starts: () => wholeLinesIn(`${path}.starts`).map(line => JSON.parse(line) as ToolStart),
    /** What was sent to it since its latest start. */
    input: () => textIn(`${path}.input`),
    records: () => wholeLinesIn(`${path}.input`).map(line => JSON.parse(line) as Record<string, unknown>),
  };
}
