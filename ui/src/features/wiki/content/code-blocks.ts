/*
 * Gives the code blocks of a wiki page a language label and then colours them. The labels go in
 * before the first await, so they are all in place by the time the caller gets its promise. The
 * colouring then goes through the blocks one by one, using the text that was saved before the
 * label became part of the block.
 */
import { withVisibleControls } from '#contract/text.js';
import { highlightCode, type HighlightedLines } from '../../../shared/markup/highlight.js';
import { blocksIn, element, oneByOne, type WikiRenderContext } from './render-context.js';

const CODE_LABELS = new Map(
  Object.entries({
    plaintext: 'Plain text',
    cpp: 'C++',
    csharp: 'C#',
    css: 'CSS',
    go: 'Go',
    html: 'HTML',
    java: 'Java',
    javascript: 'JavaScript',
    json: 'JSON',
    php: 'PHP',
    python: 'Python',
    ruby: 'Ruby',
    rust: 'Rust',
    sql: 'SQL',
    typescript: 'TypeScript',
    xml: 'XML',
    yaml: 'YAML',
    bash: 'Bash',
    c: 'C',
    diff: 'Diff',
    kotlin: 'Kotlin',
    markdown: 'Markdown',
  }),
);

/**
 * An empty `data-lang` falls through to the class of the inner code element, as a missing one
 * does. The class "language-c++" gives "c++", and a block with neither is plain text.
 */
const languageOf = (pre: HTMLElement) =>
  pre.dataset['lang'] || /language-([\w+#-]+)/.exec(pre.querySelector('code')?.className ?? '')?.[1] || 'plaintext';

/**
 * A language that is not in the map only gets a capital: "toml" becomes "Toml".
 */
const labelOf = (language: string) => CODE_LABELS.get(language) ?? language.charAt(0).toUpperCase() + language.slice(1);

/**
 * Line breaks go between the lines and not after the last, so three lines get two breaks and the
 * text can still be copied as it was.
 */
function codeOf(lines: HighlightedLines): HTMLElement {
  const code = document.createElement('code');
  for (const [index, tokens] of lines.entries()) {
    if (index > 0) code.append('\n');
    for (const { content, style } of tokens) {
      const token = code.appendChild(element('span', 'wkd-token', content));
      for (const [property, value] of Object.entries(style)) token.style.setProperty(property, value);
    }
  }
  return code;
}

/** Labels all code blocks at once, and colours them afterwards. */
export async function labelCodeBlocks(container: HTMLElement, context: WikiRenderContext): Promise<void> {
  // Blocks that have a label already are left out. A second run would otherwise add another label
  // and take the first one for code.
  const blocks = blocksIn(container, 'pre')
    .filter(pre => ![...pre.children].some(child => child.classList.contains('wkd-codelang')))
    .map(pre => {
      const language = languageOf(pre);
      const text = withVisibleControls(pre.textContent);
      // Written only when it differs, as this replaces the inner code element with bare text. The
      // language has to be read before, since it may come from that element's class.
      if (text !== pre.textContent) pre.textContent = text;
      return { pre, language, text, label: element('span', 'wkd-codelang', labelOf(language)) };
    });
  for (const { pre, label } of blocks) {
    pre.prepend(label);
    pre.tabIndex = 0; // the arrow keys scroll its long lines
  }

  const coloured = blocks.filter(({ language }) => language !== 'plaintext');
  await oneByOne(coloured, context, async ({ pre, language, text, label }) => {
    const lines = await highlightCode(text, language);
    // `replaceChildren` takes the label out as well, so it is put back in front. Without
    // highlighted lines, the block keeps its plain text.
    if (lines && !context.cancelled()) pre.replaceChildren(label, codeOf(lines));
  });
}
