/*
 * Checks the order in which a thread's wiki server is found: its stored source, its project, the
 * current project, then the desktop server.
 */
import { expect, test } from 'vitest';
import { wikiSourceOf } from './wiki-source.js';

const v4Project = { uniqId: 'v', name: 'Vega', shortName: 'VEG', source: 'v4' } as const;

test("a thread refers to wiki pages of its project's server, or else the current one's, or else the desktop server's", () => {
  const [inV4, nowhere] = [
    { project: v4Project, projects: [] },
    { project: null, projects: [v4Project] },
  ];
  const withoutProject = { projectUniqId: null, projectSource: null };
  expect(wikiSourceOf({ projectUniqId: 'a', projectSource: 'qd' })(inV4)).toBe('qd');
  // No project is current here, so the answer can come only from the list.
  expect(wikiSourceOf({ projectUniqId: 'v', projectSource: null })(nowhere)).toBe('v4');
  expect([inV4, nowhere].map(wikiSourceOf(withoutProject))).toEqual(['v4', 'qd']);
});
