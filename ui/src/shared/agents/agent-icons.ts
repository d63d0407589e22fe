// An agent has several names: its maker's, its command's and that in its sessions. These tables map all of them to one icon.
import { AppWindow, Boxes, Globe, Settings, SquareChevronRight, SquareTerminal, type LucideIcon } from 'lucide-react';
import { AgentBoardIcon } from './agent-board-icon.js';

/** The keys are in lower case, and any spelling is looked up that way. */
const AGENT_ICON_ALIASES: Record<string, string> = {
  claude_code: 'claude',
  'claude-code': 'claude',
  anthropic: 'claude',
  openai: 'codex',
  chatgpt: 'codex',
  'codex-cli': 'codex',
  google: 'gemini',
  'gemini-cli': 'gemini',
  gemini_cli: 'gemini',
  qwen_code: 'qwen',
  'github-copilot': 'copilot',
  'cursor-agent': 'cursor',
  xai: 'grok',
  'grok-cli': 'grok',
  meta: 'muse',
  'muse-spark': 'muse',
};

/** These icons are drawn in the colour of the text. */
export const MONOCHROME_ICON_IDS: readonly string[] = ['cursor', 'copilot', 'codex', 'opencode', 'grok'];
/** These icons also take the colour of the text, because their own is invisible on a dark background. */
export const DARK_BRAND_COLOURS: readonly string[] = ['000000', '191919'];

interface FallbackIcon {
  icon: LucideIcon;
  className?: string;
}

const commandPrompt: FallbackIcon = { icon: SquareChevronRight };
const app: FallbackIcon = { icon: AppWindow };
const agent: FallbackIcon = { icon: AgentBoardIcon };

/** Icons for ids that have neither an image nor a brand glyph. */
const FALLBACK_ICONS: Record<string, FallbackIcon> = {
  powershell: { icon: SquareTerminal, className: 'text-info' },
  cmd: commandPrompt,
  shell: commandPrompt,
  bash: commandPrompt,
  zsh: commandPrompt,
  'git-bash': commandPrompt,
  wsl: commandPrompt,
  herdr: { icon: Boxes },
  orca: app,
  t3code: app,
  solo: app,
  browser: { icon: Globe },
  settings: { icon: Settings },
};
export const fallbackIcon = (id: string): FallbackIcon => (Object.hasOwn(FALLBACK_ICONS, id) ? FALLBACK_ICONS[id]! : agent);

export const iconIdOf = (id: string): string => {
  const key = id.toLowerCase();
  return Object.hasOwn(AGENT_ICON_ALIASES, key) ? AGENT_ICON_ALIASES[key]! : id;
};

/** The icon id of an agent profile and of records like it. */
export const profileIconId = (record: { cli?: string | null; kind?: string | null }): string => record.cli || record.kind || '';
