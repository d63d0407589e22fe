// Markdown that people and agents wrote. HTML in it is shown as text: this page can start programs.
import {
  createContext,
  isValidElement,
  memo,
  use,
  type ComponentProps,
  type MouseEvent,
  type PropsWithChildren,
  type ReactNode,
} from 'react';
import renderMarkdown, { type Components, type ExtraProps } from 'react-markdown';
import remarkBreaks from 'remark-breaks';
import remarkGfm from 'remark-gfm';
import { SOURCE_DESKTOP, type Source } from '#contract/data.js';
import { typedToHtml } from '#contract/html-text.js';
import { tryDecode, withVisibleControls } from '#contract/text.js';
import { cx } from '../../kit/cx.js';
import { CodeBlock } from './CodeBlock.js';
import { markdownSections } from './markdown-sections.js';
import { openWikiPreview } from '../tabs/open-preview.js';
import { WIKI_LINK, rewriteWikiRefs } from './wiki-refs.js';

const WEB_LINK = /^(https?|mailto):/i;
const LANGUAGE_CLASS = /language-([\w+#.-]+)/;
/** Thousands of nested quotes or lists overflow the stack of the parser, or later that of React. */
const MAX_NESTING = 100;
/** Twice the length of a line takes four times as long to parse, and blocks the page. Only a confused agent writes longer lines. */
const MAX_LINE_CHARS = 20_000;

const Streaming = createContext(false);
const WikiServer = createContext<Source>(SOURCE_DESKTOP);

/** `allowedTarget` has removed all addresses but those of the web and the wiki. Without one, only the text is left. */
function Link({ href, children }: ComponentProps<'a'>) {
  const source = use(WikiServer);
  if (!href) return children;
  const open = (event: MouseEvent<HTMLElement>) => {
    event.preventDefault();
    const wikiId = WIKI_LINK.exec(href)?.[1];
    if (wikiId) openWikiPreview({ id: Number(wikiId), title: event.currentTarget.textContent, source });
    else void window.qv.openExternal(href);
  };
  return (
    <a href={href} onClick={open}>
      {children}
    </a>
  );
}

function Preformatted({ node }: ExtraProps) {
  const streaming = use(Streaming);
  const element = node?.children[0];
  if (element?.type !== 'element') return null;
  const code = element.children.map(child => (child.type === 'text' ? child.value : '')).join('');
  const language = LANGUAGE_CLASS.exec(String(element.properties['className']))?.[1] ?? 'text';
  return <CodeBlock code={code.replace(/\n$/, '')} language={language} streaming={streaming} />;
}

const components: Components = {
  a: Link,
  pre: Preformatted,
  code: ({ children }) => <code>{typeof children === 'string' ? withVisibleControls(children) : children}</code>,
  // Loading a picture would tell its server who reads this.
  img: ({ alt }) => <>{alt}</>,
  table: ({ children }) => (
    <div className="chat-markdown-table-container">
      <table>{children}</table>
    </div>
  ),
};

interface SyntaxNode {
  type: string;
  children?: SyntaxNode[];
}

const isDeeperThan = (node: SyntaxNode, depth: number): boolean =>
  depth < 0 || (node.children ?? []).some(child => isDeeperThan(child, depth - 1));

const limitNesting = () => (tree: SyntaxNode) => {
  if (isDeeperThan(tree, MAX_NESTING)) throw new RangeError('The text is nested too deeply.');
};

const plugins = [remarkGfm, limitNesting];
const pluginsWithBreaks = [...plugins, remarkBreaks];
const allowedTarget = (address: string) => (WEB_LINK.test(address) || WIKI_LINK.test(address) ? address : '');

const hasEndlessLine = (text: string) => text.split('\n').some(line => line.length > MAX_LINE_CHARS);

/** A text that cannot be parsed is shown as it was written, and does not break the screen. */
const Section = memo(({ text, lineBreaks }: { text: string; lineBreaks: boolean }) => {
  const remarkPlugins = lineBreaks ? pluginsWithBreaks : plugins;
  const asWritten = <p className="whitespace-pre-wrap">{text}</p>;
  if (hasEndlessLine(text)) return asWritten;
  try {
    // The library's component has no hooks, and as a plain call its failure can be caught here.
    return renderMarkdown({ children: rewriteWikiRefs(text), remarkPlugins, components, urlTransform: allowedTarget });
  } catch {
    return asWritten;
  }
});

const wordsIn = (node: ReactNode): string => {
  if (typeof node === 'string') return node;
  if (Array.isArray(node)) return node.map(wordsIn).join('');
  return isValidElement<PropsWithChildren>(node) ? wordsIn(node.props.children) : '';
};

/** The text without its markup, as a screen reader would read it out. */
export function markdownWords(text: string): string {
  if (hasEndlessLine(text)) return text;
  try {
    return wordsIn(renderMarkdown({ children: rewriteWikiRefs(text), remarkPlugins: plugins }));
  } catch {
    return text;
  }
}

const SHOWN_ATTRIBUTES = ['href', 'title', 'start', 'src', 'alt'];

/** A link to a file does not stay a link. Its path follows the text, or it would be lost when somebody saves that. */
const pathInBrackets = (path: string, text: string) => (path === '' || path === text || path.startsWith('#') ? '' : ` (${path})`);

function appendRendered(node: ReactNode, to: Element): void {
  if (typeof node === 'string') to.append(node);
  if (Array.isArray(node)) for (const child of node) appendRendered(child, to);
  if (!isValidElement<PropsWithChildren<Record<string, unknown>>>(node)) return;
  const { type, props } = node;
  if (type === 'input') return to.append(props['checked'] ? '[x]' : '[ ]'); // descriptions show no checkboxes
  if (type === 'a' && !WEB_LINK.test(String(props['href']))) {
    appendRendered(props.children, to);
    return to.append(pathInBrackets(tryDecode(String(props['href']), decodeURI), wordsIn(props.children)));
  }
  const element = typeof type === 'string' ? to.appendChild(to.ownerDocument.createElement(type)) : to;
  for (const name of SHOWN_ATTRIBUTES) if (props[name]) element.setAttribute(name, String(props[name]));
  appendRendered(props.children, element);
}

/** For opening a Markdown text in an editor of HTML. It looks there as in `ChatMarkdown`, but for the paths of linked files. */
export function markdownAsHtml(text: string): string {
  if (hasEndlessLine(text)) return typedToHtml(text);
  const box = document.implementation.createHTMLDocument().createElement('div'); // pictures are not loaded in this document
  try {
    appendRendered(renderMarkdown({ children: text, remarkPlugins: pluginsWithBreaks, urlTransform: address => address }), box);
  } catch {
    return typedToHtml(text);
  }
  return box.innerHTML;
}

interface ChatMarkdownProps {
  text: string;
  /** The server of the wiki pages that the text refers to. */
  source: Source;
  /** More of the text will follow. */
  streaming?: boolean;
  /** A single line break also breaks the line, as people expect when they write without a preview. */
  lineBreaks?: boolean;
  className?: string;
}

export const ChatMarkdown = memo(({ text, source, streaming = false, lineBreaks = false, className }: ChatMarkdownProps) => (
  <div data-streaming={streaming ? '' : undefined} className={cx('markup w-full min-w-0', className)}>
    <WikiServer value={source}>
      <Streaming value={streaming}>
        {markdownSections(text).map((section, index) => (
          <Section key={index} text={section} lineBreaks={lineBreaks} />
        ))}
      </Streaming>
    </WikiServer>
  </div>
));
