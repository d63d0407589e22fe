// The scripts that the browser agent runs in the previewed page. They are sent as text, so each function can use only its
// arguments. They raise only synthetic events, so that the user keeps the keyboard focus.
import { BROWSER_LIMITS } from '../../contract/browser.js';

export const LABEL_CHARS = 80;
/** The attribute with an element's reference, from one snapshot to the next. */
const REF_ATTRIBUTE = 'data-qv-agent-ref';
const MAX_NODES = 20_000;
const WIDGET_ROLES = ['button', 'link', 'checkbox', 'radio', 'tab', 'menuitem', 'switch', 'option'];
const INTERACTIVE = [
  'a[href], button, input:not([type=hidden i]), select, textarea, summary',
  '[contenteditable=""], [contenteditable=true], [onclick]',
  ...WIDGET_ROLES.map(role => `[role=${role}]`),
].join(', ');

const OUTLINE_RULES = {
  attribute: REF_ATTRIBUTE,
  interactive: INTERACTIVE,
  maxNodes: MAX_NODES,
  maxRefs: BROWSER_LIMITS.maxRefs,
  maxChars: BROWSER_LIMITS.snapshotChars,
  labelChars: LABEL_CHARS,
};

/** An element that is read like a field. What it does not have is undefined. */
type Control = HTMLElement & Partial<Pick<HTMLInputElement, 'labels' | 'type' | 'value' | 'checked' | 'disabled' | 'readOnly'>>;

function outlinePage({ attribute, interactive, maxNodes, maxRefs, maxChars, labelChars }: typeof OUTLINE_RULES) {
  const clean = (text: string | null | undefined, cap: number) => (text ?? '').replace(/\s+/g, ' ').trim().slice(0, cap);
  let refs = 0;

  function isSkipped(element: Element): boolean {
    if (element.matches('script, style, noscript, template, svg, head, [hidden]')) return true;
    const { display, visibility } = getComputedStyle(element);
    return display === 'none' || visibility === 'hidden';
  }

  function describe(control: Control): string {
    const tag = control.localName;
    const role = control.getAttribute('role') || (tag === 'input' ? `input ${control.type}` : tag);
    const label = [
      control.getAttribute('aria-label'),
      control.labels?.[0]?.innerText,
      control.innerText,
      ...['placeholder', 'title', 'alt', 'name'].map(name => control.getAttribute(name)),
    ].find(Boolean);
    const showsValue = control.matches('input, textarea, select') && control.type !== 'password' && control.value;
    const extras = [
      tag === 'a' && `href=${clean(control.getAttribute('href'), labelChars)}`,
      showsValue && `value=${JSON.stringify(clean(control.value, 40))}`,
      control.checked && 'checked',
      control.matches(':disabled') && 'disabled',
    ].filter(Boolean);
    return `${role} ${JSON.stringify(clean(label, labelChars))}${extras.length > 0 ? ` (${extras.join(', ')})` : ''}`;
  }

  /** Empty if the element has no line of its own. */
  function lineOf(element: HTMLElement): string {
    const level = /^h([1-6])$/.exec(element.localName)?.[1];
    if (level) return `${'#'.repeat(Number(level))} ${clean(element.innerText, 160)}`;
    if (element.matches(interactive)) {
      const { width, height } = element.getBoundingClientRect();
      if (refs >= maxRefs || (!width && !height)) return '';
      element.setAttribute(attribute, String(++refs));
      return `[${refs}] ${describe(element)}`;
    }
    const ownText = [...element.childNodes].flatMap(node => (node instanceof Text ? [node.data] : [])).join(' ');
    return element.closest(`[${attribute}]`) ? '' : clean(ownText, 160);
  }

  for (const element of document.querySelectorAll(`[${attribute}]`)) element.removeAttribute(attribute);
  const walker = document.createTreeWalker(document.body ?? document.documentElement, NodeFilter.SHOW_ELEMENT, node =>
    isSkipped(node as Element) ? NodeFilter.FILTER_REJECT : NodeFilter.FILTER_ACCEPT,
  );
  const lines: string[] = [];
  let size = 0;
  for (let visited = 0; visited < maxNodes && walker.nextNode(); visited++) {
    const line = lineOf(walker.currentNode as HTMLElement);
    if (!line) continue;
    size += line.length + 1;
    if (size > maxChars) break;
    lines.push(line);
  }
  return { title: clean(document.title, 200), text: lines.join('\n'), refs, truncated: size > maxChars };
}

function describeElement(control: Control, labelChars: number) {
  const steps: string[] = [];
  for (let at: Element | null = control; at && steps.length < 5; at = at.parentElement) {
    const { localName } = at;
    const id = at.getAttribute('id'); // a form's `id` property may be its field with that name
    if (id) {
      steps.unshift(`#${CSS.escape(id)}`);
      break;
    }
    const alike = [...(at.parentElement?.children ?? [])].filter(sibling => sibling.localName === localName);
    steps.unshift(alike.length > 1 ? `${localName}:nth-of-type(${alike.indexOf(at) + 1})` : localName);
  }
  // The label goes to the agent and into the activity log, so it must never be a password.
  const value = control.type === 'password' ? '' : control.value;
  const label = control.getAttribute('aria-label') || control.innerText || value || control.getAttribute('placeholder') || '';
  return {
    tag: control.localName,
    label: String(label).replace(/\s+/g, ' ').trim().slice(0, labelChars),
    selector: steps.join(' > '),
  };
}

function clickElement(element: HTMLElement) {
  if (element.matches(':disabled')) return { disabled: true };
  element.scrollIntoView({ block: 'center', inline: 'center', behavior: 'instant' });
  const { x, y, width, height } = element.getBoundingClientRect();
  const mouse = {
    bubbles: true,
    cancelable: true,
    composed: true,
    view: window,
    clientX: x + width / 2,
    clientY: y + height / 2,
  };
  const pointer = { ...mouse, pointerType: 'mouse', isPrimary: true };
  element.dispatchEvent(new PointerEvent('pointerdown', pointer));
  element.dispatchEvent(new MouseEvent('mousedown', mouse));
  element.focus();
  element.dispatchEvent(new PointerEvent('pointerup', pointer));
  element.dispatchEvent(new MouseEvent('mouseup', mouse));
  element.click();
  return { viewport: `${innerWidth}x${innerHeight}` };
}

export interface TypeOptions {
  /** Replaces the field's text. */
  clear: boolean;
  /** Presses Enter afterwards. */
  submit: boolean;
}

function typeInto(control: Control, { text, clear, submit }: TypeOptions & { text: string }) {
  const fieldType = [HTMLInputElement, HTMLTextAreaElement].find(type => control instanceof type);
  const refuses = control.matches(':disabled') || control.readOnly || control.type === 'file';
  if (refuses || !(fieldType || control.isContentEditable)) return { notTypable: true };
  control.scrollIntoView({ block: 'center', inline: 'center', behavior: 'instant' });
  control.focus();

  if (fieldType) {
    // Frameworks replace this setter on the element, and do not take a value that was set by it for input of the user.
    Reflect.set(fieldType.prototype, 'value', clear ? text : control.value + text, control);
    for (const type of ['input', 'change']) control.dispatchEvent(new Event(type, { bubbles: true }));
  } else {
    const selection = getSelection()!;
    selection.selectAllChildren(control);
    if (clear) document.execCommand('delete');
    else selection.collapseToEnd();
    document.execCommand('insertText', false, text);
  }

  if (!submit) return {};
  const enter = { key: 'Enter', code: 'Enter', keyCode: 13, which: 13, bubbles: true, cancelable: true };
  const [proceeds] = ['keydown', 'keypress', 'keyup'].map(type => control.dispatchEvent(new KeyboardEvent(type, enter)));
  if (proceeds && control instanceof HTMLInputElement) control.form?.requestSubmit();
  return {};
}

/** Converts the value to text in the page, since the browser cannot return circular values or big integers. */
async function evaluate(expression: string, maxChars: number): Promise<string> {
  // oxlint-disable-next-line no-eval -- running the agent's script is the job, once the user has allowed it
  const value: unknown = await (0, eval)(expression);
  try {
    return (JSON.stringify(value) ?? String(value)).slice(0, maxChars);
  } catch {
    return String(value).slice(0, maxChars);
  }
}

/** Values are written as JSON, so that a text cannot change what a script does. */
const call = <Args extends unknown[]>(script: (...args: Args) => unknown, ...args: Args) =>
  `(${script.toString()})(...${JSON.stringify(args)})`;

/** Returns the element's description together with the result of `act`, or that the element is missing. */
const withElement = <Args extends unknown[]>(ref: number, act: (element: Control, ...args: Args) => object, ...args: Args) => `
  (element => element
    ? { ...(${describeElement.toString()})(element, ${LABEL_CHARS}), ...(${act.toString()})(element, ...${JSON.stringify(args)}) }
    : { missing: true }
  )(document.querySelector('[${REF_ATTRIBUTE}="${ref}"]'))`;

export const snapshotScript = (): string => call(outlinePage, OUTLINE_RULES);
export const clickScript = (ref: number): string => withElement(ref, clickElement);
export const typeScript = (ref: number, text: string, how: TypeOptions): string => withElement(ref, typeInto, { text, ...how });
export const evaluateScript = (expression: string): string => call(evaluate, expression, BROWSER_LIMITS.evalResultChars);
