import { Suspense, useEffect, useLayoutEffect, useRef, type ComponentProps, type KeyboardEvent } from 'react';
import { cx } from '../kit/cx.js';
import { ViewErrorBoundary } from '../shared/tabs/ViewErrorBoundary.js';
import { ViewSkeleton } from '../shared/tabs/ViewSkeleton.js';
import type { Tab, TabKind } from '../stores/tabs.js';
import { TabView } from './TabView.js';

export interface TabStackProps {
  tabs: readonly Tab[];
  shownId: string;
  serverOrigin: string;
}

/** A terminal follows the size of the window, and embedded pages keep theirs. */
const GO_ON_UNSEEN: readonly TabKind[] = ['terminal', 'web', 'preview'];

const showsDevServer = (tab: Tab) => tab.kind === 'preview' && tab.params?.mode !== 'file' && tab.params?.mode !== 'wiki';

function hidden(tab: Tab): { className: string; inert?: true } {
  // Agents work in previews that nobody has in sight. An invisible page gets no animation frames and gives no screenshot,
  // and under `opacity: 0` every second screenshot never comes. Behind a filter the browser goes on drawing it.
  if (showsDevServer(tab)) return { className: '-z-1 [filter:opacity(0)]', inert: true };
  // `content-visibility` is the cheap way to hide a tab: `visibility` is inherited, and restyles every element in it.
  return { className: GO_ON_UNSEEN.includes(tab.kind) ? 'invisible' : '-z-1 [content-visibility:hidden]' };
}

/** The layers keep their order when the user drags a tab: an embedded page that moves in the document loads anew. */
const byId = (a: Tab, b: Tab) => (a.id < b.id ? -1 : 1);

const SCROLL_KEYS: readonly string[] = ['ArrowDown', 'ArrowUp', 'ArrowLeft', 'ArrowRight', 'PageDown', 'PageUp', 'Home', 'End'];

/** While the focus is on the tab's layer itself, these keys are passed on to its list, or scroll it. */
function giveToList(event: KeyboardEvent<HTMLElement>) {
  const { key, target, currentTarget, nativeEvent } = event;
  if (target !== currentTarget || !SCROLL_KEYS.includes(key)) return;
  const list = currentTarget.querySelector<HTMLElement>('[data-radix-scroll-area-viewport]');
  list?.focus({ preventScroll: true });
  if (list?.dispatchEvent(new KeyboardEvent(nativeEvent.type, nativeEvent)) === false) event.preventDefault();
}

/**
 * A tab that comes in sight takes the focus from the sidebar or from a hidden tab, and puts it where it last was in this tab.
 */
function Layer({ shown, className, ...props }: ComponentProps<'div'> & { shown: boolean }) {
  const layer = useRef<HTMLDivElement>(null);
  const last = useRef<HTMLElement>(null);
  // The browser drops the focus of a hidden field without a blur event, and the field would not save what was typed.
  useLayoutEffect(() => {
    const at = document.activeElement;
    if (!shown && at instanceof HTMLElement && layer.current!.contains(at)) at.blur();
  }, [shown]);
  useEffect(() => {
    const { activeElement: at, body } = document;
    if (!shown || (at && at !== body && !at.closest('[data-unseen], [data-opens-tabs]'))) return;
    const back = last.current;
    layer.current!.focus({ preventScroll: true });
    if (layer.current!.contains(back)) back!.focus({ preventScroll: true }); // does nothing when it has been disabled
  }, [shown]);
  return (
    <div
      ref={layer}
      role="tabpanel"
      tabIndex={-1}
      data-tab-layer
      data-unseen={shown ? undefined : ''}
      aria-hidden={!shown || undefined} // or a screen reader would list the empty layers
      onKeyDown={giveToList}
      onFocus={event => {
        last.current = event.target;
      }}
      className={cx('absolute inset-0 outline-none contain-strict', className)}
      {...props}
    />
  );
}

/**
 * Tabs in layers, one of them in sight. The others keep their place in the layout, so that a terminal has its size and a
 * list its scroll position when they come back.
 */
export const TabStack = ({ tabs, shownId, serverOrigin }: TabStackProps) => (
  <div className="relative isolate h-full">
    {tabs.toSorted(byId).map(tab => (
      <Layer key={tab.id} aria-label={tab.title} shown={tab.id === shownId} {...(tab.id !== shownId && hidden(tab))}>
        <ViewErrorBoundary>
          <Suspense fallback={<ViewSkeleton />}>
            <TabView tab={tab} active={tab.id === shownId} serverOrigin={serverOrigin} />
          </Suspense>
        </ViewErrorBoundary>
      </Layer>
    ))}
  </div>
);
