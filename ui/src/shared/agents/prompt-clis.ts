/** The agent tools that take a starting prompt. */
export const PROMPT_CLIS: readonly string[] = ['claude', 'codex', 'cursor', 'opencode'];
