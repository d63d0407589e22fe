// @vitest-environment happy-dom
import { render, screen } from '@testing-library/react';
import { expect, test } from 'vitest';
import { readTaskComment } from '../../api/task-detail.js';
import { TaskCommentList } from './TaskDiscussionTabs.js';

test('a comment is shown in the format in which it was written, and nothing in it can run', async () => {
  // Builds each comment through the reader for server data. The extra fields are spread last, so
  // they can replace the author's names.
  const comment = (id: number, body: string, more = {}) =>
    readTaskComment({ id, body, author_name: 'ann', author_last_name: 'Lee', ...more });
  render(
    <TaskCommentList
      taskId={4}
      source="qd"
      onCommentPosted={() => {}}
      comments={[
        comment(1, '<P class="x">In <b>bold</b><img src=x onerror="alert(1)"></P>', {
          created: new Date(2026, 2, 1, 12).toISOString(),
        }),
        comment(2, 'One **line**\nand another'),
        comment(3, 'Use <input> here', { author_name: '', author_last_name: null }),
      ]}
    />,
  );
  // Initials are shown only once it is certain that there is no photo.
  const patient = { timeout: 20_000 };
  // The initials of ann Lee, and below the question mark for the comment without a name. Both must
  // have appeared before the rows are read.
  await screen.findAllByText('AL', {}, patient);
  await screen.findByText('?', {}, patient);
  const [html, markdown, odd] = screen.getAllByRole('listitem') as [HTMLElement, HTMLElement, HTMLElement];
  expect(html.querySelector('b')?.textContent).toBe('bold');
  // Serialized HTML puts quotes around attributes, so the pattern looks for src="x although the
  // comment was written with src=x.
  expect(html.outerHTML).not.toMatch(/onerror|<img src="x/);
  // The row's text runs together: initials AL, the name, then the date. Month 2 is March, as Date
  // counts months from zero.
  expect(html.textContent).toMatch(/^ALann Lee Mar 1, /);
  expect(markdown.querySelector('strong')?.textContent).toBe('line');
  expect(markdown.querySelector('br')).not.toBeNull();
  expect(odd.textContent).toMatch(/^\?/);
  expect(odd.querySelector('input')).toBeNull();
});
