import { Fragment, useEffect, useState } from 'react';
import { highlightCode, type CodeToken, type HighlightedLines } from './highlight.js';

/** Null while the code is shown without colours. After a change, the previous lines stay until the new ones are ready. */
export function useHighlightedCode(code: string, language: string, enabled = true): HighlightedLines | null {
  const [lines, setLines] = useState<HighlightedLines | null>(null);
  useEffect(() => {
    if (!enabled) return;
    let late = false;
    void highlightCode(code, language).then(highlighted => late || setLines(highlighted));
    return () => {
      late = true;
    };
  }, [code, language, enabled]);
  return enabled ? lines : null;
}

/** The classes whose rules pick the light or the dark look of a token. */
type TokenClass = 'chat-markdown-token' | 'file-preview-token';

/** The coloured pieces of one line. */
const CodeLine = ({ tokens, tokenClass }: { tokens: readonly CodeToken[]; tokenClass: TokenClass }) =>
  tokens.map(({ content, style }, index) => (
    <span key={index} className={tokenClass} style={style}>
      {content}
    </span>
  ));

/** All lines with line breaks between them, for the inside of a `pre`. */
export const CodeLines = ({ lines, tokenClass }: { lines: HighlightedLines; tokenClass: TokenClass }) =>
  lines.map((tokens, index) => (
    <Fragment key={index}>
      {index > 0 && '\n'}
      <CodeLine tokens={tokens} tokenClass={tokenClass} />
    </Fragment>
  ));
