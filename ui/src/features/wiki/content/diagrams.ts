/*
 * Draws the diagrams of a wiki page. Each block first gets a heading and a waiting text, and only
 * if there are such blocks is the renderer module loaded. The drawings are then made one by one
 * and put into the bodies, where an empty source or a failure shows a message instead. The loaded
 * module, its last theme and the counter for ids are shared by all pages.
 */
import { sentenceOf } from '../../../api/sentence.js';
import { hasDarkBackground } from '../../../stores/theme-mode.js';
import type { DiagramTheme } from './diagram-renderer.js';
import { blocksIn, decodedSource, element, oneByOne, type WikiRenderContext } from './render-context.js';

/** Loaded once. If that fails, no diagram is drawn until the app's page is reloaded. */
let loading: Promise<typeof import('./diagram-renderer.js')> | undefined;
let lastTheme: DiagramTheme | undefined;
let drawn = 0;

async function loadDiagramRenderer() {
  // The promise is kept and not its result, so calls that overlap share one import.
  const renderer = await (loading ??= import('./diagram-renderer.js'));
  const theme = hasDarkBackground() ? 'dark' : 'neutral';
  // The theme is a setting of the whole library, so it is set before the first drawing and again
  // only after the background has changed.
  if (theme !== lastTheme) renderer.setDiagramTheme(theme);
  lastTheme = theme;
  return renderer;
}

const failure = (message: string) => element('div', 'mm-err', message);

export async function renderWikiDiagrams(container: HTMLElement, context: WikiRenderContext): Promise<void> {
  const diagrams = blocksIn(container, '.wkd-mermaid').map(block => {
    const body = element('div', 'mm-body', 'Rendering...');
    block.replaceChildren(element('div', 'mm-head', 'Diagram'), body);
    return { body, text: decodedSource(block.dataset['src']) };
  });
  if (diagrams.length === 0) return;

  // A failed load becomes null, so that every block can say so in its own body.
  const renderer = await loadDiagramRenderer().catch(() => null);
  await oneByOne(diagrams, context, async ({ body, text }) => {
    if (!renderer) return body.replaceChildren(failure('The diagram renderer could not be loaded.'));
    if (!text.trim()) return body.replaceChildren('This diagram is empty.');
    // The counter is never reset, so ids stay unique across pages and embedded content. A failed
    // drawing turns into a message, and the next diagram still gets its turn.
    const drawing = await renderer.drawDiagram(`wiki-diagram-${++drawn}`, text).catch((e: unknown) => failure(sentenceOf(e)));
    if (!context.cancelled()) body.replaceChildren(drawing);
  });
}
