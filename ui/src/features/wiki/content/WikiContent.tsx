import { useLayoutEffect, useRef, type KeyboardEvent } from 'react';
import { cx } from '../../../kit/cx.js';
import { useHasDarkBackground } from '../../../stores/theme-mode.js';
import { enhanceWikiBody } from './enhance-wiki-body.js';
import { ADDRESSLESS_LINKS, routeWikiClick, type WikiLinkTargets } from './links.js';
import { showWikiBody } from './show-wiki-body.js';
import './wiki-body.css';

export interface WikiContentProps extends WikiLinkTargets {
  html: string;
  /** The page's `frontmatter`: the values of the variables in its text. */
  properties?: readonly { key: string; value: string }[] | undefined;
  className?: string;
}

function followLinkOnEnter({ key, target }: KeyboardEvent): void {
  if (key === 'Enter' && target instanceof HTMLElement && target.matches(ADDRESSLESS_LINKS)) target.click();
}

/** The body of a wiki page. React renders only the container; its content belongs to `enhanceWikiBody`. */
export function WikiContent({ html, properties = [], className, ...targets }: WikiContentProps) {
  const container = useRef<HTMLDivElement>(null);
  const { source } = targets;
  // Diagrams are drawn for either a light or a dark background.
  const dark = useHasDarkBackground();
  // As text, so that a new list with the same properties does not render the page again.
  const variables = JSON.stringify(properties.filter(({ key }) => key).map(({ key, value }) => [key, value]));

  useLayoutEffect(() => {
    const vars = new Map(JSON.parse(variables) as [string, string][]);
    return showWikiBody(container.current!, html, { source, vars }, enhanceWikiBody);
  }, [html, source, variables, dark]);

  return (
    <div
      ref={container}
      className={cx('wiki-body markup', className)}
      onClick={event => routeWikiClick(event, targets)}
      onKeyDown={followLinkOnEnter}
    />
  );
}
