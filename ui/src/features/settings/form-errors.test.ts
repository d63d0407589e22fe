/*
 * Checks the messages of the account form and the agent profile form, one table of cases for each.
 * The rows also pin which check comes first and which ones a built-in agent skips.
 */
import { expect, test } from 'vitest';
import type { AgentProfile } from '../../api/agent-board-records.js';
import { accountFormError, agentProfileFormError, type AgentProfileForm } from './form-errors.js';

// Nine accounts still leave room for a tenth. The second row has both faults, an empty label and a
// full list, and expects the message about the count.
test.each([
  ['Work', 9, null],
  ['', 10, 'You can add at most 10 accounts.'],
  ['  ', 0, 'Give the account a label first.'],
  ['x'.repeat(41), 0, 'Keep the label to 40 characters.'],
])('the account label "%s" beside %i others', (label, count, error) => {
  expect(accountFormError(label, count, { maxAccounts: 10, maxLabel: 40 })).toBe(error);
});

const custom = { id: 5, name: 'Reviewer', is_builtin: false } as AgentProfile;
const builtIn = { id: 1, name: 'Claude Code', is_builtin: true } as AgentProfile;

// Each row overrides fields of a valid new agent. The limits are tiny so that short texts break
// them: "large" has 5 characters against 4, "Be brief." 9 against 8.
test.each<[Partial<AgentProfileForm>, string | null]>([
  [{ name: ' ' }, 'Name is required.'],
  [{ name: 'x'.repeat(13) }, 'Name must be at most 12 characters.'],
  [{ name: ' claude code' }, 'Another agent already has this name.'],
  [{ profile: custom, name: 'reviewer' }, null],
  [{ cli: 'sh' }, 'Choose a supported CLI.'],
  [{ profile: builtIn, name: '', cli: 'sh' }, null],
  [{ profile: builtIn, model: 'large' }, 'Model must be at most 4 characters.'],
  [{ instructions: 'Be brief.' }, 'Instructions must be at most 8 characters.'],
])('the agent form %j', (fields, error) => {
  const form = { profile: null, name: 'New', cli: 'none', model: '', instructions: '', ...fields };
  const limits = { name_max: 12, model_max: 4, instructions_max: 8, clis: ['claude'] };
  expect(agentProfileFormError(form, limits, [builtIn, custom])).toBe(error);
});
