/*
 * Shows a local dev server in an embedded page, with an address field, a choice of widths and a
 * tool to pick an element. A typed address is checked, then loaded by the page itself or, before
 * the page is ready, through its start address. Each navigation comes back through the page's
 * callbacks, which update the displayed address, cancel picking and report local addresses to the
 * owner of the tab. A picked element opens a bar with actions for it, and an agent can take
 * control through the registered view.
 */
import { useRef, useState, type SubmitEvent } from 'react';
import { Monitor, Smartphone, SquareDashedMousePointer, Tablet } from 'lucide-react';
import { PREVIEW_PARTITION } from '#contract/browser.js';
import { cx } from '../../kit/cx.js';
import { IconButton } from '../../kit/icon-button.js';
import { Segmented, type Segment } from '../../kit/segmented.js';
import { TextField } from '../../kit/text-field.js';
import { toast } from '../../kit/toaster.js';
import { Toolbar, View } from '../../kit/view.js';
import { EmbeddedPageView, HistoryButtons, OpenInBrowserButton, useEmbeddedPage } from '../../shared/tabs/embedded-page.js';
import type { PreviewTask } from '../../shared/tabs/open-preview.js';
import { DEFAULT_PREVIEW_URL, localPreviewUrl, rememberPreviewUrl } from '../../shared/tabs/preview-address.js';
import { AgentBanner, useAgentControl } from './agent-control.js';
import type { IssueProject } from './picked-element-actions.js';
import { PickedElementBar } from './PickedElementBar.js';
import { useElementPicker } from './use-element-picker.js';

/**
 * Undefined sets no width, so the page fills the space; the other two are fixed widths in pixels.
 */
const PREVIEW_WIDTHS = { mobile: 390, tablet: 768, full: undefined };
type WidthMode = keyof typeof PREVIEW_WIDTHS;

const WIDTH_OPTIONS: readonly Segment<WidthMode>[] = [
  { value: 'mobile', name: 'Mobile width', iconOnly: true, label: `Mobile (${PREVIEW_WIDTHS.mobile} px)`, icon: <Smartphone /> },
  { value: 'tablet', name: 'Tablet width', iconOnly: true, label: `Tablet (${PREVIEW_WIDTHS.tablet} px)`, icon: <Tablet /> },
  { value: 'full', iconOnly: true, label: 'Full width', icon: <Monitor /> },
];

/** Moves the focus to the address field. While the screen is loading, the tab itself has the focus. */
function takeKeyboard(address: HTMLInputElement | null): void {
  // Used as a ref callback, so it runs when the field is mounted and again with null when it is
  // removed. Because it moves the focus only away from the surrounding tab, it does not take it
  // from another control the user has chosen. It is defined outside the component, since a new
  // function on each render would run each time.
  if (address?.closest('[data-tab-layer]') === document.activeElement) address?.focus({ preventScroll: true });
}

export interface DevServerPreviewProps {
  tabId: string;
  /** The id of the agent's request for which this tab was opened. */
  agentRequestId: string | undefined;
  /** The address at the start. A later change loads nothing. */
  url: string;
  projectKey: string | undefined;
  task: PreviewTask | undefined;
  /** Missing while the project's server is not known. */
  project: IssueProject | undefined;
  onNavigate: (url: string) => void;
}

export function DevServerPreview({ tabId, agentRequestId, url, projectKey, task, project, onNavigate }: DevServerPreviewProps) {
  // The source that the embedded page is given. An address that is not local is replaced by the
  // default before anything loads. Later navigations change currentUrl and leave this alone, as a
  // new source would load the page again.
  const [startUrl, setStartUrl] = useState(() => localPreviewUrl(url) ?? DEFAULT_PREVIEW_URL);
  const [currentUrl, setCurrentUrl] = useState(startUrl);
  const [typed, setTyped] = useState(startUrl);
  // True while the field holds text that has not been sent. A ref is enough, since nothing that is
  // drawn depends on it, and the callbacks see its present value without a new render.
  const isTyping = useRef(false);
  const [widthMode, setWidthMode] = useState<WidthMode>('full');
  const width = PREVIEW_WIDTHS[widthMode];
  const agent = useAgentControl(tabId, agentRequestId);

  const page = useEmbeddedPage({
    notReady: 'The preview is not ready yet.',
    // Ties this tab to its view, so that the agent's control applies to the right page.
    onReady: view => agent.register(view.viewId),
    onNavigated(address) {
      show(address);
      // A page elsewhere, for instance after a link to another site, is displayed in the field,
      // but is not remembered for the project and not reported to the owner.
      if (!localPreviewUrl(address)) return;
      rememberPreviewUrl(projectKey, address);
      onNavigate(address);
    },
    onFailed({ url: address, name }) {
      show(address);
      toast.error(`Could not load the preview: ${name}. Is the dev server running?`, { id: 'preview-failed' }); // one message for all tabs
    },
  });
  const picker = useElementPicker(page.view);

  // Called after each navigation, successful or not. Picking refers to elements of the page that
  // was just left, so it ends here.
  function show(address: string) {
    setCurrentUrl(address);
    // An agent or the dev server may load a page while the user is typing an address.
    if (!isTyping.current) setTyped(address);
    picker.cancel();
  }

  function loadTyped(event: SubmitEvent) {
    event.preventDefault();
    const address = localPreviewUrl(typed);
    // The text and the typing flag stay as they are, so the user can correct the address.
    if (!address) return void toast.error('The preview only opens local dev servers: localhost, 127.0.0.1 or [::1].');
    // Cleared before loading, or show() would take the text for unfinished and not replace it with
    // the address that was reached.
    isTyping.current = false;
    // Setting the start address to its present value would change nothing, so in that case the
    // page has to be told to load, even if it is not ready.
    if (page.ready || address === startUrl) page.act(view => view.load(address));
    else setStartUrl(address); // the view may not exist yet
    page.view.current!.focus(); // as in a browser: the next click into the field selects the whole address
  }

  return (
    <View>
      <Toolbar aria-label="Preview" className="min-h-[45px] px-2!">
        <HistoryButtons page={page} />
        <form onSubmit={loadTyped} className="flex min-w-32 flex-1 @max-[460px]:order-last @max-[460px]:basis-full">
          <TextField
            ref={takeKeyboard}
            data-first-focus
            aria-label="Dev server address"
            placeholder="localhost:5173"
            spellCheck={false}
            autoComplete="off"
            value={typed}
            onChange={event => {
              // From here on, navigations leave the field alone until the address is sent or the
              // focus moves elsewhere in the window.
              isTyping.current = true;
              setTyped(event.target.value);
            }}
            onFocus={({ target }) => !isTyping.current && target.select()}
            onBlur={({ target }) => {
              // If another window has the focus, such as an editor in which the user saves a file, the typed text stays.
              isTyping.current &&= target === document.activeElement;
            }}
            className="w-0! flex-1"
          />
        </form>
        <Segmented
          aria-label="Preview width"
          options={WIDTH_OPTIONS}
          value={widthMode}
          onChange={setWidthMode}
          className="ml-auto"
        />
        <div className="flex flex-none items-center gap-0.5">
          <IconButton
            label="Pick element"
            tooltip={picker.picking ? 'Picking: click an element, Esc cancels' : 'Pick element'}
            aria-pressed={picker.picking}
            icon={<SquareDashedMousePointer />}
            disabled={!page.ready}
            onClick={picker.picking ? picker.cancel : picker.start}
          />
          <OpenInBrowserButton url={currentUrl} />
        </div>
      </Toolbar>
      <AgentBanner {...agent} />
      {picker.picked && (
        <PickedElementBar element={picker.picked} view={page.view} task={task} project={project} onDone={picker.dismiss} />
      )}
      <div className="flex min-h-0 flex-1 overflow-x-auto bg-muted">
        <EmbeddedPageView
          page={page}
          src={startUrl}
          partition={PREVIEW_PARTITION}
          style={{ width }}
          className={cx(width ? 'mx-auto box-content flex-none border-x' : 'flex-1')}
        />
      </div>
    </View>
  );
}
