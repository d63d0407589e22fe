import { isHtml } from '#contract/html-text.js';
import type { Source } from '../../api/source.js';
import { ChatMarkdown } from './ChatMarkdown.js';
import { CleanHtml } from './CleanHtml.js';

/** A description or a comment, in the format in which it was written: HTML, Markdown or plain lines. */
export const WrittenText = ({ text, source }: { text: string; source: Source }) =>
  isHtml(text) ? <CleanHtml html={text} /> : <ChatMarkdown text={text} source={source} lineBreaks />;
