import { sentenceOf } from '../../../api/sentence.js';
import { blocksIn, decodedSource, element, oneByOne, type WikiRenderContext } from './render-context.js';

/** In em. Without a limit, a formula could ask for a line or a gap of any size. */
const MAX_SIZE = 50;

async function loadTypesetter() {
  const [{ default: katex }] = await Promise.all([import('katex'), import('katex/dist/katex.min.css')]);
  return katex;
}

export async function renderWikiMath(container: HTMLElement, context: WikiRenderContext): Promise<void> {
  const formulas = blocksIn(container, '.wkd-math');
  if (formulas.length === 0) return;
  const typesetter = await loadTypesetter().catch(() => null);
  await oneByOne(formulas, context, formula => {
    const tex = decodedSource(formula.dataset['tex']);
    if (!typesetter) return formula.replaceChildren(tex);
    try {
      const displayMode = formula.dataset['display'] === '1';
      typesetter.render(tex, formula, {
        displayMode,
        errorColor: 'var(--destructive)',
        maxSize: MAX_SIZE,
        strict: false,
      });
    } catch (e) {
      formula.replaceChildren(element('span', 'wkd-math-err', sentenceOf(e)));
    }
  });
}
