// What is wrong with an automation, in sentences that both the editor and the main process use.
import { ID_PATTERN, TIME_PATTERN, type AutomationFields, type AutomationLimits } from './automations.js';
import { numberOf, recordOf, textOf } from './values.js';

/**
 * Turns limits and user input into sentences for the user, with null standing for "no problem".
 * The schedule, the other fields and the number of automations are judged separately, so a caller
 * needs all three answers before it adds one. Nothing here throws on a refusal or changes its
 * input.
 */
export function scheduleProblem(schedule: unknown, { intervalMinHours, intervalMaxHours }: AutomationLimits): string | null {
  const { kind, time, hours } = recordOf(schedule);
  // The pattern needs two digits for the hour: "07:30" passes, "7:30" and "24:00" do not.
  if (kind === 'daily' || kind === 'weekdays')
    return TIME_PATTERN.test(textOf(time)) ? null : 'Pick a time between 00:00 and 23:59.';
  if (kind !== 'interval') return 'Choose daily, weekdays or every few hours.';
  // Hours that yield no number count as 0, which the default minimum of 1 refuses.
  const every = numberOf(hours) ?? 0;
  // Both ends are allowed: with limits of 1 and 24, 24 passes, while 25 and 1.5 fail.
  const fits = Number.isInteger(every) && every >= intervalMinHours && every <= intervalMaxHours;
  return fits ? null : `Run every ${intervalMinHours} to ${intervalMaxHours} hours.`;
}

/** For each field its problem, or null. `folders` are the linked code folders by project. */
export function fieldProblems(
  { name, prompt, toolId, projectKey, model }: Omit<AutomationFields, 'schedule'>,
  { nameMaxChars, promptMaxChars, tools, models }: AutomationLimits,
  folders: Record<string, string>,
) {
  // Spaces at the ends do not count, so a text of spaces alone is refused.
  const fits = (text: string, most: number) => text.trim().length > 0 && text.trim().length <= most;
  const isTool = tools.includes(toolId);
  // `hasOwn` matters because a key such as "constructor" fits the pattern and is inherited by
  // ordinary objects.
  const isLinked = ID_PATTERN.test(projectKey) && Object.hasOwn(folders, projectKey);
  // A blank or null model means the default and passes with any tool. A named one must be listed
  // for a known tool, so the default empty `models` refuses every name.
  const isListed = !model?.trim() || (isTool && models[toolId]?.some(({ value }) => value === model.trim()));
  return {
    name: fits(name, nameMaxChars) ? null : `Give the automation a name of 1 to ${nameMaxChars} characters.`,
    prompt: fits(prompt, promptMaxChars) ? null : `Write instructions of 1 to ${promptMaxChars} characters.`,
    tool: isTool ? null : 'Choose Claude Code, Codex, Cursor Agent or OpenCode.',
    project: isLinked ? null : 'Choose a project with a linked code folder.',
    model: isListed ? null : 'Choose a model this agent lists, or its default.',
  };
}

/** Why no further automation can be added, or null. */
export const countProblem = (count: number, { maxAutomations }: AutomationLimits): string | null =>
  count < maxAutomations ? null : `You can keep up to ${maxAutomations} automations. Delete one first.`;
