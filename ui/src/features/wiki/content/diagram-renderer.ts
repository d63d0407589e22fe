// The diagram library, and the sanitizer for its drawings. Both are large, so this module is loaded only when it is needed.
import DOMPurify from 'dompurify';
import { initialize, render } from 'mermaid';

export type DiagramTheme = 'dark' | 'neutral';

/** A diagram is only a drawing: it must not load anything, have links or take input. */
const FORBID_TAGS = ['a', 'img', 'image', 'feImage', 'video', 'audio', 'form', 'input', 'button', 'select', 'textarea'];

export function setDiagramTheme(theme: DiagramTheme): void {
  initialize({
    theme,
    startOnLoad: false,
    securityLevel: 'strict',
    fontFamily: getComputedStyle(document.body).fontFamily,
    themeVariables: { fontSize: '14px' },
  });
}

export async function drawDiagram(id: string, text: string): Promise<Node | string> {
  const { svg } = await render(id, text);
  const drawing = DOMPurify.sanitize(svg, {
    USE_PROFILES: { svg: true, svgFilters: true, html: true },
    ADD_ATTR: ['dominant-baseline'],
    FORBID_TAGS,
    RETURN_DOM_FRAGMENT: true,
  });
  return drawing ?? '';
}
