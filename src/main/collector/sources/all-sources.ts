import { antigravitySource } from './antigravity.js';
import { claudeCodeSource } from './claude-code.js';
import { codexSource } from './codex.js';
import { hermesSource } from './hermes.js';
import { openCodeSource } from './opencode.js';
import type { Machine, Sources } from './source.js';

/** In the order in which they are read. */
export const allSources = (machine: Machine): Sources => ({
  transcripts: [claudeCodeSource(machine), codexSource(machine)],
  databases: [openCodeSource(machine), hermesSource(machine), antigravitySource(machine)],
});
