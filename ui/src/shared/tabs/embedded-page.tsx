// What the tabs that show a web page have in common: the <qv-view> element, its events and the buttons for its history.
import { useEffect, useEffectEvent, useRef, useState, type ComponentProps } from 'react';
import { ArrowLeft, ArrowRight, ExternalLink, RotateCw } from 'lucide-react';
import type { ViewElement, ViewEvents } from '#contract/view.js';
import { cx } from '../../kit/cx.js';
import { IconButton } from '../../kit/icon-button.js';
import { Spinner } from '../../kit/spinner.js';
import { toast } from '../../kit/toaster.js';
import { openExternal } from './open-external.js';

declare module 'react' {
  namespace JSX {
    interface IntrinsicElements {
      'qv-view': { ref: RefObject<ViewElement | null>; src: string; partition: string; className: string };
    }
  }
}

type LoadFailure = ViewEvents['failed'];

export interface EmbeddedPageOptions {
  /** Shown when the user presses a button before the view is attached. */
  notReady: string;
  /** Called with each new address, even after a move within the page. */
  onNavigated: (url: string) => void;
  /** Called after every load. */
  onReady?: (view: ViewElement) => void;
  /** Called once per page, only for the page itself and not for its frames, and not when another load has replaced this one. */
  onFailed: (failure: LoadFailure) => void;
}

export type EmbeddedPage = ReturnType<typeof useEmbeddedPage>;

export function useEmbeddedPage(options: EmbeddedPageOptions) {
  const view = useRef<ViewElement>(null);
  const attached = useRef(false);
  const [blank, setBlank] = useState(true);
  const [ready, setReady] = useState(false);
  /** The address whose failure was reported. The browser tries again to load such a page, and only the first failure is shown. */
  const toldFailure = useRef<string>(null);

  const navigated = useEffectEvent(({ url }: ViewEvents['navigated']) => {
    setBlank(false);
    toldFailure.current = null;
    options.onNavigated(url);
  });
  const becameReady = useEffectEvent(() => {
    setReady(true);
    options.onReady?.(view.current!);
  });
  const failed = useEffectEvent((error: LoadFailure) => {
    if (!error.mainFrame || error.aborted) return;
    setBlank(false);
    if (toldFailure.current === error.url) return;
    toldFailure.current = error.url;
    options.onFailed(error);
  });
  useEffect(() => {
    const listening = new AbortController();
    const on = <Name extends keyof ViewEvents>(name: Name, onDetail: (detail: ViewEvents[Name]) => void) =>
      view.current!.addEventListener(name, event => onDetail((event as CustomEvent<ViewEvents[Name]>).detail), {
        signal: listening.signal,
      });
    on('attached', () => (attached.current = true));
    on('navigated', detail => navigated(detail));
    on('ready', () => becameReady());
    on('failed', detail => failed(detail));
    return () => listening.abort();
  }, []);

  /** A load that fails calls `onFailed`. */
  function act(command: (view: ViewElement) => Promise<void>): void {
    toldFailure.current = null;
    if (attached.current) command(view.current!).catch(() => {});
    else toast.error(options.notReady);
  }

  return { view, blank, ready, act };
}

export const HistoryButtons = ({ page: { ready, act } }: { page: EmbeddedPage }) => (
  <div className="flex flex-none items-center gap-0.5">
    <IconButton label="Back" icon={<ArrowLeft />} disabled={!ready} onClick={() => act(view => view.go(-1))} />
    <IconButton label="Forward" icon={<ArrowRight />} disabled={!ready} onClick={() => act(view => view.go(1))} />
    <IconButton label="Reload" icon={<RotateCw />} disabled={!ready} onClick={() => act(view => view.reload())} />
  </div>
);

export const OpenInBrowserButton = ({ url }: { url: string }) => (
  <IconButton label="Open in browser" icon={<ExternalLink />} onClick={() => void openExternal(url)} />
);

export interface EmbeddedPageViewProps extends ComponentProps<'div'> {
  page: EmbeddedPage;
  /** When it changes, the new address is loaded. */
  src: string;
  partition: string;
}

/** Pages expect a white background. It is covered until the first page is there, as it would glare in the dark theme. */
export const EmbeddedPageView = ({ page: { view, blank }, src, partition, className, ...props }: EmbeddedPageViewProps) => (
  <div className={cx('relative', className)} {...props}>
    <qv-view ref={view} src={src} partition={partition} className="absolute inset-0 bg-white" />
    {blank && (
      <div className="pointer-events-none absolute inset-0 grid place-items-center bg-background text-muted-foreground">
        <div className="[animation:appear_120ms_500ms_backwards]">
          <Spinner label="Loading the page" className="size-5" />
        </div>
      </div>
    )}
  </div>
);
