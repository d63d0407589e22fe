// Markdown that people and agents wrote. HTML in it is shown as text: this page can start programs.
import { memo } from 'react';
import Markdown, { type Components } from 'react-markdown';
import remarkBreaks from 'remark-breaks';
import remarkGfm from 'remark-gfm';
import { cx } from '../../kit/cx.js';

const WEB_LINK = /^(https?|mailto):/i;

const components: Components = {
  // Only the system browser opens what they point at; a link to anywhere else is just its text.
  a: ({ href, children }) =>
    href ? (
      <a
        href={href}
        onClick={event => {
          event.preventDefault();
          void window.qv.openExternal(href);
        }}
      >
        {children}
      </a>
    ) : (
      <>{children}</>
    ),
  // Showing a picture would tell its server who reads this.
  img: ({ alt }) => <>{alt}</>,
  table: ({ children }) => (
    <div className="overflow-x-auto">
      <table>{children}</table>
    </div>
  ),
};

const plugins = [remarkGfm];
const pluginsWithBreaks = [remarkGfm, remarkBreaks];

export interface ChatMarkdownProps {
  text: string;
  /** A single line break breaks the line, as people expect who write without a preview. */
  lineBreaks?: boolean;
  className?: string;
}

export const ChatMarkdown = memo(({ text, lineBreaks = false, className }: ChatMarkdownProps) => (
  <div className={cx('markup', className)}>
    <Markdown
      remarkPlugins={lineBreaks ? pluginsWithBreaks : plugins}
      components={components}
      urlTransform={address => (WEB_LINK.test(address) ? address : '')}
    >
      {text}
    </Markdown>
  </div>
));
