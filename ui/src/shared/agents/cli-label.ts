const AGENT_TOOL_LABELS = new Map([
  ['claude', 'Claude Code'],
  ['codex', 'Codex'],
  ['cursor', 'Cursor Agent'],
  ['gemini', 'Gemini CLI'],
  ['opencode', 'OpenCode'],
  ['qwen', 'Qwen Code'],
  ['aider', 'Aider'],
  ['goose', 'Goose'],
  ['amp', 'Amp'],
  ['copilot', 'GitHub Copilot CLI'],
]);

export const cliLabel = (cli: string): string => AGENT_TOOL_LABELS.get(cli) ?? cli;
