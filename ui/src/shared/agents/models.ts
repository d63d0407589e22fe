// How the names of models are shown, wherever an agent's session or a choice of model appears.
import { CLAUDE_MODELS } from '#contract/tools.js';

const CLAUDE_MODEL_ALIASES: ReadonlyMap<string, string> = new Map([
  ['opus', CLAUDE_MODELS[0].value],
  ['sonnet', CLAUDE_MODELS[1].value],
  ['haiku', CLAUDE_MODELS[2].value],
]);
export const CLAUDE_MODEL_OPTIONS = [{ value: '', label: 'Default' }, ...CLAUDE_MODELS];

/** Eight digits are a date, not a version. */
const CLAUDE_ID = /^claude-(opus|sonnet|haiku|fable)-(\d{1,7})(?:-(\d{1,7}))?(?:-\d{8})?$/i;

export function modelLabel(value: string | null | undefined): string {
  const text = (value ?? '').trim();
  const id = CLAUDE_MODEL_ALIASES.get(text.toLowerCase()) ?? text;
  const known = CLAUDE_MODELS.find(model => model.value === id);
  if (known) return known.label;
  const [, family, major, minor] = CLAUDE_ID.exec(id) ?? [];
  if (!family) return text.slice(text.lastIndexOf('/') + 1);
  return `${family.charAt(0).toUpperCase()}${family.slice(1).toLowerCase()} ${major}${minor ? `.${minor}` : ''}`;
}
