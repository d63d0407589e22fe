import { useMemo } from 'react';
import { sanitizeHtml } from './sanitize-html.js';

/** HTML that people have written, such as descriptions and comments. */
export function CleanHtml({ html }: { html: string | null | undefined }) {
  const __html = useMemo(() => sanitizeHtml(html), [html]);
  return <div className="markup" dangerouslySetInnerHTML={{ __html }} />;
}
