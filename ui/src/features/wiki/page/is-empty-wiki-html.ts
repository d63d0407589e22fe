/** Pictures, tables, rules and the wiki's own blocks show something without any text. */
export function isEmptyWikiHtml(html: string): boolean {
  if (/<(?:img|table|pre|hr)\b/i.test(html) || html.includes('wkd-')) return false;
  return !html.replace(/<[^<>]*>|&nbsp;/g, '').trim();
}
