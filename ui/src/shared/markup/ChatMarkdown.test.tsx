// @vitest-environment happy-dom
import { cleanup, fireEvent, render, screen } from '@testing-library/react';
import { renderToStaticMarkup } from 'react-dom/server';
import Markdown from 'react-markdown';
import remarkGfm from 'remark-gfm';
import { afterEach, expect, test } from 'vitest';
import { KitProvider } from '../../kit/provider.js';
import { useWorkbench } from '../../stores/workbench.js';
import { ChatMarkdown } from './ChatMarkdown.js';
import { markdownSections } from './markdown-sections.js';

// Unmounts what a test rendered, so that `getByRole` in a later test cannot find an earlier link.
afterEach(cleanup);

/**
 * 500 characters, so one of these alone passes the 400 that a section needs before it may be cut.
 */
const LONG = 'word '.repeat(100);
const htmlOf = (text: string) => renderToStaticMarkup(<Markdown remarkPlugins={[remarkGfm]}>{text}</Markdown>);

// In the first case the cuts fall at 502, before the heading, and before "end". The second `LONG`
// gets none, as its section has only 8 characters by then. In the list item, the indented fence
// must count as closed. Otherwise the next fence would be taken for its end, and the text would be
// cut inside the code.
test.each([
  ['paragraphs', `${LONG}\n\n# Next\n\n${LONG}\n\nend`, 3],
  ['a fence with blank lines', `\`\`\`\n${LONG}\n\ncode\n\`\`\`\n\nend`, 2],
  ['a fence within a longer one', `\`\`\`\`md\n${LONG}\n\`\`\`\n\ncode\n\`\`\`\n\`\`\`\`\n\nend`, 2],
  ['a fence in a list item', `- \`\`\`\n  a\n  \`\`\`\n\n\`\`\`\n${LONG}\n\ncode\n\`\`\``, 1],
  ['a fence that is still open', `~~~\n${LONG}\n\ncode`, 1],
  ['a loose list', `1. ${LONG}\n\n   more\n\n1. second\n\nend`, 2],
  ['a link that is defined further down', `[a][1] ${LONG}\n\nend\n\n[1]: https://example.test`, 1],
])('in sections, %s is rendered as in one piece', (_, text, count) => {
  const sections = markdownSections(text);
  expect(sections).toHaveLength(count);
  // The renderer puts a line break between blocks, so joining the sections with one must give the
  // same HTML as the whole.
  expect(sections.map(htmlOf).join('\n')).toBe(htmlOf(text));
});

// The quotes exceed the nesting limit of 100, and the line has 14 × 2000 = 28,000 characters,
// above the limit of 20,000.
test.each([
  ['200 nested quotes', `${'>'.repeat(200)} deep`],
  ['5000 nested quotes', `${'>'.repeat(5000)} deep`],
  ['a line that never ends', '**Again** and '.repeat(2000)],
])('as it was written: %s', (_, text) => {
  expect(render(<ChatMarkdown text={text} source="v4" />).container.textContent).toBe(text);
});

test('a wiki reference opens its page, except in code or without a title', () => {
  const text = 'See [wiki:42 Plan \\ B], `[wiki:1 Span]` and [wiki:2   ].\n\n```\n[wiki:3 Open fence]';
  const { container } = render(<ChatMarkdown text={text} source="v4" streaming />, { wrapper: KitProvider });
  expect(container.textContent).toMatch(/\[wiki:1 Span] and \[wiki:2 +].*\[wiki:3 Open fence]/s);
  // `getByRole` throws when it finds several links, so this also proves that the other three
  // references stayed text.
  fireEvent.click(screen.getByRole('link'));
  expect(useWorkbench.getState().tabs.at(-1)).toMatchObject({
    title: 'Plan \\ B',
    params: { mode: 'wiki', docId: 42, source: 'v4' },
  });
});

test('code is labelled with its language, and coloured once it has stopped streaming', async () => {
  const text = '```ts\nconst a = 1;\n```\n\n    indented';
  const { container, rerender } = render(<ChatMarkdown text={text} source="v4" streaming />, { wrapper: KitProvider });
  const tokens = () => container.querySelectorAll('.chat-markdown-token').length;
  // The label is the name written at the fence, not the resolved `typescript`. Indented code names
  // no language and falls back to `text`.
  expect([...container.querySelectorAll<HTMLElement>('[data-language]')].map(block => block.dataset['language'])).toEqual([
    'ts',
    'text',
  ]);
  rerender(<ChatMarkdown text={text} source="v4" />);
  // The grammar loads asynchronously, hence the polling. `text` has no grammar, so the tokens
  // counted all come from the first block.
  await expect.poll(tokens).toBeGreaterThan(2);
  expect(container.querySelector('pre')!.textContent).toBe('const a = 1;');
});
