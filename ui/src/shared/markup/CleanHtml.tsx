import { useMemo } from 'react';
import { cx } from '../../kit/cx.js';
import { sanitizeHtml } from './sanitize-html.js';

/** HTML that people have written, such as descriptions and comments. */
export function CleanHtml({ html, className }: { html: string | null | undefined; className?: string }) {
  const __html = useMemo(() => sanitizeHtml(html), [html]);
  return <div className={cx('markup', className)} dangerouslySetInnerHTML={{ __html }} />;
}
