// @vitest-environment happy-dom
import { expect, test } from 'vitest';
import type { TaskFileUpload } from '#contract/data.js';
import type { ViewElement } from '#contract/view.js';
import { fakeQv } from '../../../../dev/fake-qv.js';
import { commentOnTask, reportAsTask } from './picked-element-actions.js';

const element = { tag: 'b', selector: 'b', html: '<b></b>', truncated: false, width: 1, height: 1, url: 'http://localhost:1/' };
const project = { projectId: 11, projectKey: 'p-alpha', source: 'qd' } as const;
const task = { ...project, taskId: 4, taskKey: 'ALP-4', taskSource: 'qd' } as const;

test.each([
  ['a comment', (view: ViewElement) => commentOnTask(element, view, task)],
  ['a new task', (view: ViewElement) => reportAsTask(element, view, project)],
])('the screenshot for %s shows the page on which it was requested', async (_, act) => {
  let shown = 'first page';
  // Reads `shown` at the moment of the call, so the blob tells when the capture began, not when it
  // was awaited.
  const view = { capture: async () => new Blob([shown]) } as ViewElement;
  const uploads: string[] = [];
  fakeQv({
    'api:request'() {
      shown = 'second page'; // the user continues while the server is answering
      // One answer serves all API requests of both actions. `reportAsTask` reads the number, case
      // number and title from it.
      return { ok: true, status: 200, data: { id: 4, case_no: 4, title: 'Issue' } };
    },
    'files:limits': () => ({ blockedExtensions: [], maxFileSizeMb: 1 }),
    'files:upload': (file: TaskFileUpload) => {
      // The upload arrives as base64 and is decoded back to the page's text.
      uploads.push(atob(file.base64));
      return { items: [], total: 0 };
    },
  });
  await act(view);
  // Exactly one upload is expected. If the capture waited for the server's answer, it would
  // contain 'second page'.
  expect(uploads).toEqual(['first page']);
});
