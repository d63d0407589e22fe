import { expect, test } from 'vitest';
import { deriveShortName, newProjectProblem } from './new-project.js';

test.each([
  ['Mobile App Redesign', 'MAR'],
  ['Website', 'WEBSI'],
  ['my-cool project', 'MCP'],
  ['Q3 2025 roadmap', 'Q2R'],
  ['one two three four five six', 'OTTFF'],
  [' ?! ', ''],
])('the short name of "%s" begins as "%s"', (name, shortName) => {
  expect(deriveShortName(name)).toBe(shortName);
});

test.each([
  ['  ', 'X', 'Enter a project name.'],
  ['x'.repeat(101), 'X', 'The name can be at most 100 characters.'],
  ['Name', '   ', 'Enter a short name.'],
  ['Name', 'X'.repeat(11), 'The short name can be at most 10 characters.'],
  [` ${'x'.repeat(100)} `, ` ${'X'.repeat(10)} `, null],
])('a project "%s", "%s": %s', (name, shortName, problem) => {
  expect(newProjectProblem(name, shortName)).toBe(problem);
});
