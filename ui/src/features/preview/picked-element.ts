// An element that the user has picked in the preview: how it is picked, and how it is described to an agent or in a task.
import { escapeHtml } from '#contract/escape-html.js';
import { cut } from '#contract/text.js';
import { numberOf, recordOf } from '#contract/values.js';

const PICKED_HTML_MAX = 4000;
const PICKED_TAG_PATTERN = /^[A-Za-z][A-Za-z0-9-]{0,39}$/;
const SELECTOR_MAX = 1000;
const URL_MAX = 2000;

export interface PickedElement {
  tag: string;
  selector: string;
  html: string;
  /** The HTML was cut. */
  truncated: boolean;
  /** In CSS pixels. */
  width: number;
  height: number;
  url: string;
}

/** Runs in the previewed page and is sent as text, so it can use only its argument. Resolves to null if the user cancels. */
function pickElement(htmlMax: number): Promise<PickedElement | null> {
  const page = window as Window & { __qvPickCancel?: () => void };
  page.__qvPickCancel?.();

  function selectorOf(element: Element): string {
    const parts: string[] = [];
    for (let at: Element | null = element; at && parts.length < 8; at = at.parentElement) {
      const { localName } = at;
      const id = at.getAttribute('id'); // a form's `id` property may be its field with that name
      if (id) {
        parts.unshift(`${localName}#${CSS.escape(id)}`);
        break;
      }
      const classes = [...at.classList].slice(0, 2).map(name => `.${CSS.escape(name)}`);
      const alike = [...(at.parentElement?.children ?? [])].filter(sibling => sibling.localName === localName);
      parts.unshift(localName + classes.join('') + (alike.length > 1 ? `:nth-of-type(${alike.indexOf(at) + 1})` : ''));
    }
    return parts.join(' > ');
  }

  /** Frameworks copy typed text to the value attribute, and a password must not get into a comment. */
  function htmlOf(element: Element): string {
    const copy = document.implementation.createHTMLDocument().importNode(element, true);
    for (const field of [copy, ...copy.querySelectorAll('input')])
      if (field.matches('input[type=password i]')) field.removeAttribute('value');
    return copy.outerHTML;
  }

  function describe(element: Element): PickedElement {
    const html = htmlOf(element);
    const { width, height } = element.getBoundingClientRect();
    return {
      tag: element.localName,
      selector: selectorOf(element),
      html: html.slice(0, htmlMax),
      truncated: html.length > htmlMax,
      width: Math.round(width),
      height: Math.round(height),
      url: location.href,
    };
  }

  // A frame would take the mouse events over it, so all frames are made transparent to the mouse meanwhile.
  const frames = document.querySelectorAll('iframe:not([inert])');
  for (const frame of frames) frame.setAttribute('inert', '');

  return new Promise(resolve => {
    const box = document.documentElement.appendChild(document.createElement('div'));
    box.style.cssText =
      'position:fixed;left:0;top:0;width:0;height:0;z-index:2147483647;pointer-events:none;' +
      'outline:2px solid Highlight;background:color-mix(in srgb,Highlight 15%,transparent)';
    const listening = new AbortController();
    let current: Element | null = null;

    function end(element: unknown) {
      listening.abort();
      box.remove();
      for (const frame of frames) frame.removeAttribute('inert');
      delete page.__qvPickCancel;
      resolve(element instanceof Element ? describe(element) : null);
    }
    function swallow(event: Event) {
      event.preventDefault();
      event.stopImmediatePropagation();
    }
    // The clicks of agents are synthetic, and still reach the page.
    function on<Name extends keyof WindowEventMap>(name: Name, listener: (event: WindowEventMap[Name]) => void) {
      addEventListener(name, event => event.isTrusted && listener(event), { capture: true, signal: listening.signal });
    }

    on('mousemove', ({ target }) => {
      if (!(target instanceof Element)) return;
      current = target;
      const { x, y, width, height } = target.getBoundingClientRect();
      Object.assign(box.style, { left: `${x}px`, top: `${y}px`, width: `${width}px`, height: `${height}px` });
    });
    for (const name of ['pointerdown', 'mousedown', 'mouseup'] as const) on(name, swallow);
    on('pointerup', event => {
      swallow(event);
      // A disabled control causes no click. It may also contain the element, or have it in its shadow.
      const isDisabled = event.composedPath().some(at => at instanceof Element && at.matches(':disabled:not(fieldset)'));
      if (event.button === 0 && isDisabled) end(current ?? event.target);
    });
    on('click', event => {
      swallow(event);
      end(current ?? event.target);
    });
    on('keydown', event => {
      if (event.key !== 'Escape') return;
      swallow(event);
      end(null);
    });
    page.__qvPickCancel = () => end(null);
  });
}

export const PICK_ELEMENT_SCRIPT = `(${pickElement.toString()})(${PICKED_HTML_MAX})`;
export const CANCEL_PICK_SCRIPT = 'window.__qvPickCancel?.()';

/** The page can make the script return anything. */
export function sanitizePickedElement(value: unknown): PickedElement | null {
  const { tag, selector, html, url, truncated, width, height } = recordOf(value);
  if (typeof tag !== 'string' || typeof selector !== 'string' || typeof html !== 'string' || typeof url !== 'string') return null;
  return {
    tag: PICKED_TAG_PATTERN.test(tag) ? tag.toLowerCase() : 'element',
    selector: cut(selector, SELECTOR_MAX),
    html: cut(html, PICKED_HTML_MAX),
    truncated: Boolean(truncated) || html.length > PICKED_HTML_MAX,
    width: numberOf(width) ?? 0,
    height: numberOf(height) ?? 0,
    url: cut(url, URL_MAX),
  };
}

const sizeOf = ({ width, height }: PickedElement) => `Size: ${width} x ${height} px`;

export function describePickedElement(element: PickedElement): string {
  const { url, selector, html, truncated } = element;
  return [`Page: ${url}`, `Selector: ${selector}`, sizeOf(element), '', truncated ? 'HTML (cut):' : 'HTML:', html].join('\n');
}

export function describePickedElementHtml(element: PickedElement): string {
  const { url, selector, html, truncated } = element;
  return [
    '<p>Element picked in the dev-server preview.</p>',
    `<p>Page: ${escapeHtml(url)}<br>Selector: <code>${escapeHtml(selector)}</code><br>${sizeOf(element)}</p>`,
    `<pre><code>${escapeHtml(html)}${truncated ? '\n...' : ''}</code></pre>`,
  ].join('');
}
