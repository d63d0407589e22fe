/** The window's own buttons lie on a patch in the page's theme colour: it has to be that of the frame around them. */
export function matchWindowButtons(): void {
  const probe = document.body.appendChild(document.createElement('div'));
  probe.style.background = 'var(--frame)';
  const frame = getComputedStyle(probe).backgroundColor;
  probe.remove();
  for (const meta of document.querySelectorAll<HTMLMetaElement>('meta[name="theme-color"]')) meta.content = frame;
}
