/*
 * Draws a block of code below a bar with its language, a wrap toggle and a copy button. The code
 * first goes through `withVisibleControls`, and the result is both what is highlighted and what is
 * shown plain while there are no coloured lines. The copy button gets `code` as it was passed in,
 * without that step.
 */
import { useState } from 'react';
import { WrapText } from 'lucide-react';
import { withVisibleControls } from '#contract/text.js';
import { cx } from '../../kit/cx.js';
import { IconButton } from '../../kit/icon-button.js';
import { CopyButton } from './CopyButton.js';
import { CodeLines, useHighlightedCode } from './highlighted-code.js';

/** Code that is still `streaming` is not coloured, as every new piece would colour all of it again. */
export function CodeBlock({ code, language, streaming }: { code: string; language: string; streaming: boolean }) {
  const [wrap, setWrap] = useState(false);
  const shown = withVisibleControls(code);
  // Null while streaming, until the first result arrives, and for a language without a grammar,
  // such as `text`. The block is then readable at once and only gains colours later.
  const lines = useHighlightedCode(shown, language, !streaming);
  return (
    <div dir="ltr" data-language={language} data-wrap={wrap} className="my-2 overflow-hidden rounded-lg border bg-well">
      <div className="flex h-7 items-center gap-2 border-b pr-0.5 pl-3 select-none">
        <span className="min-w-0 flex-1 truncate font-mono text-xs text-muted-foreground select-none">{language}</span>
        <div role="toolbar" aria-label="Code block actions" className="flex">
          <IconButton
            size="sm"
            label={wrap ? 'Disable line wrap' : 'Wrap lines'}
            aria-pressed={wrap}
            icon={<WrapText />}
            onClick={() => setWrap(!wrap)}
          />
          <CopyButton label="Copy code" text={code} />
        </div>
      </div>
      <pre className={cx('m-0! bg-transparent! px-3! focus-inset', wrap && 'whitespace-pre-wrap')}>
        <code className="leading-4.5!">{lines ? <CodeLines lines={lines} tokenClass="chat-markdown-token" /> : shown}</code>
      </pre>
    </div>
  );
}
