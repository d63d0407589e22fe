// Runs in the page, as a part of page-script.ts, and creates <qv-view>. It is sent as text, so it can use nothing outside itself.
import type { ScriptLine, ViewCall } from './page-messages.js';

type NewWindowEvent = Event & { window: { discard?(): void }; targetUrl: string; initialWidth: number; initialHeight: number };
/** A request for full screen has the page's address in `origin`, all others have it in `url`. */
type PermissionEvent = Event & {
  permission: string;
  request: { url?: string; origin?: string; allow(): void; deny(): void };
};
interface Frame extends HTMLElement {
  partition: string;
  src: string;
}

export function defineViewElement({ ask, sendToMain }: ScriptLine) {
  if (!('HTMLControlledFrameElement' in window)) sendToMain('cannotEmbed');
  const views = new Map<string, View>();
  /** The open dialog of each frame. */
  const dialogs = new WeakMap<Frame, Event>();

  /** `key` identifies the frame to the main process. */
  const makeFrame = (partition: string, key: string): Frame => {
    const frame = document.createElement('controlledframe') as Frame;
    frame.style.cssText = 'display:block;width:100%;height:100%;border:0;overflow:hidden';
    frame.partition = partition;
    frame.addEventListener('permissionrequest', e => {
      e.preventDefault();
      const { permission, request } = e as PermissionEvent;
      if (permission === 'download') return request.allow(); // the user is asked where to save it
      ask('permission', [key, permission, request.url ?? request.origin ?? '']).then(
        allowed => (allowed ? request.allow() : request.deny()),
        () => request.deny(),
      );
    });
    frame.addEventListener('newwindow', e => {
      e.preventDefault();
      const { window: opened, targetUrl, initialWidth, initialHeight } = e as NewWindowEvent;
      opened.discard?.();
      sendToMain('popup', key, targetUrl, initialWidth, initialHeight);
    });
    // The main process shows the page's dialogs to the user. Without this listener the browser would cancel them at once, and it
    // also cancels one whose event is garbage collected. So the event is kept.
    frame.addEventListener('dialog', e => {
      e.preventDefault();
      dialogs.set(frame, e);
    });
    return frame;
  };

  class View extends HTMLElement {
    static observedAttributes = ['src'];
    #root = this.attachShadow({ mode: 'closed' });
    #key = '';
    #state: { id: number; url: string; back: boolean; forward: boolean } | null = null;
    /**
     * Sets the size of the frame once the layout around it has settled. With a size of "100%", its page would also be laid out in
     * every size that a script measures on the way, such as the zero width of a pane that is opening.
     */
    #fit = new ResizeObserver(([entry]) => {
      const { width, height } = entry!.contentRect;
      const frame = this.#root.firstElementChild as Frame | null;
      if (frame) Object.assign(frame.style, { width: `${width}px`, height: `${height}px` });
    });

    connectedCallback(): void {
      if (!this.style.display) this.style.display = 'block';
      const key = (this.#key = crypto.randomUUID());
      views.set(key, this);
      const attach = (store: unknown) => {
        if (!store || this.#key !== key) return;
        const frame = makeFrame(String(store), key);
        frame.src = 'about:blank#' + key; // the main process finds the view by this address, and then loads the real one
        this.#root.replaceChildren(frame);
        this.#fit.observe(this);
      };
      ask('attach', [key, this.getAttribute('partition') ?? '', this.getAttribute('src') ?? '']).then(attach, () => {});
    }

    disconnectedCallback(): void {
      this.#fit.disconnect();
      views.delete(this.#key);
      this.#key = '';
      this.#state = null;
      this.#root.replaceChildren();
    }

    attributeChangedCallback(_: string, old: string | null, url: string | null): void {
      if (old === url || !url || !this.#key) return;
      if (this.#state) return void this.load(url).catch(() => {}); // the "failed" event reports the error
      this.disconnectedCallback();
      this.connectedCallback();
    }

    raiseEvent(event: string, detail: unknown): void {
      if (event === 'attached') this.#state = { ...(detail as { id: number }), url: '', back: false, forward: false };
      if (event === 'state' && this.#state) Object.assign(this.#state, detail);
      if (event === 'pressed') this.#press(String(detail));
      this.dispatchEvent(new CustomEvent(event, { detail }));
    }

    #press(name: string): void {
      const key = name.replace(/^((Ctrl|Alt|Shift)\+)+/, '');
      const control = navigator.userAgent.includes('Mac') ? 'metaKey' : 'ctrlKey';
      const held = { [control]: name.includes('Ctrl+'), altKey: name.includes('Alt+'), shiftKey: name.includes('Shift+') };
      this.dispatchEvent(new KeyboardEvent('keydown', { key, ...held, bubbles: true, cancelable: true }));
    }

    #now() {
      if (!this.#state) throw new Error('The view is not attached yet.');
      return this.#state;
    }
    #call(what: ViewCall, ...args: unknown[]) {
      return ask('call', [this.#now().id, what, ...args]);
    }

    override focus() {
      (this.#root.firstElementChild as HTMLElement | null)?.focus();
    }
    get key() {
      return this.#key;
    }
    get viewId() {
      return this.#now().id;
    }
    get url() {
      return this.#now().url;
    }
    canGo(step: number) {
      return step < 0 ? this.#now().back : this.#now().forward;
    }
    async load(url: string) {
      await this.#call('load', url);
    }
    async reload() {
      await this.#call('reload');
    }
    async go(step: number) {
      await this.#call('go', step);
    }
    async mayClose() {
      return !this.#state || (await this.#call('mayClose').catch(() => true)); // a page that has gone may be closed
    }
    run(expression: string) {
      return this.#call('run', expression);
    }
    async capture() {
      const png = (await this.#call('capture')) as string | null;
      return png === null ? null : new Blob([Uint8Array.from(atob(png), sign => sign.charCodeAt(0))], { type: 'image/png' });
    }
  }
  customElements.define('qv-view', View);
  // The browser sends no event when a click gives a frame the focus. Without one, the frame would not get it back with its tab.
  addEventListener('blur', () => {
    if (document.activeElement instanceof View)
      document.activeElement.dispatchEvent(new FocusEvent('focusin', { bubbles: true }));
  });
  // After `focus`, the browser sometimes returns the focus to the frame when the user clicks into a field beside it.
  addEventListener('focusin', ({ target, relatedTarget: view }) => {
    if (view instanceof View) setTimeout(() => document.activeElement === view && (target as HTMLElement).focus(), 50);
  });

  return {
    raiseEvent: (key: string, event: string, detail: unknown) => views.get(key)?.raiseEvent(event, detail),
    /** Fills the window of a pop-up with the page at this address. */
    showPopup(url: string): void {
      const view = new View();
      view.setAttribute('src', url);
      view.addEventListener('ready', () => view.focus(), { once: true });
      const place = () => (document.querySelector('main') ?? document.body).replaceChildren(view);
      if (document.readyState === 'loading') addEventListener('DOMContentLoaded', place);
      else place();
    },
  };
}
