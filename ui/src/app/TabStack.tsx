import { Suspense, useEffect, useLayoutEffect, useRef, type ComponentProps } from 'react';
import { markUserDone } from '../api/user-busy.js';
import { cx } from '../kit/cx.js';
import { afterFocusReturn } from '../kit/focus-return.js';
import { giveKeysToList } from '../kit/scroll-keys.js';
import { ViewErrorBoundary } from '../shared/tabs/ViewErrorBoundary.js';
import { ViewSkeleton } from '../shared/tabs/ViewSkeleton.js';
import { showsDevServer, type Tab, type TabKind } from '../stores/tabs.js';
import { BOX } from './follow-writing.js';
import { TabView } from './TabView.js';

export interface TabStackProps {
  tabs: readonly Tab[];
  activeTabId: string;
  /** Shown beside the active tab. */
  splitTabId: string | null;
  serverOrigin: string;
}

/** Mark the element that a layer covers. */
export const MAIN_PLACE = '[anchor-name:--main-pane]';
export const SPLIT_PLACE = '[anchor-name:--split-pane]';

/** Embedded pages keep their size. */
const GO_ON_UNSEEN: readonly TabKind[] = ['web', 'preview'];

function hidden(tab: Tab): { className: string; inert?: true } {
  // Agents work in previews that nobody has in sight. An invisible page gets no animation frames and gives no screenshot,
  // and under `opacity: 0` every second screenshot never comes. Behind a filter the browser goes on drawing it.
  if (showsDevServer(tab)) return { className: '-z-1 [filter:opacity(0)]', inert: true };
  // `content-visibility` is the cheap way to hide a tab: `visibility` is inherited, and restyles every element in it.
  return { className: GO_ON_UNSEEN.includes(tab.kind) ? 'invisible' : '-z-1 [content-visibility:hidden]' };
}

/** From these a tab takes the focus when it comes in sight. */
const FREE_PLACES = '[data-unseen], [data-opens-tabs]';
/** The details pane follows the tab in front. What has just been chosen for it keeps the focus there. */
const LEFT_PLACES = `${FREE_PLACES}, [data-follows-tab]`;

/** The layers never change their order, for an embedded page that moves in the document loads anew. */
const byId = (a: Tab, b: Tab) => (a.id < b.id ? -1 : 1);

interface LayerProps extends ComponentProps<'div'> {
  pane: 'main' | 'split';
  shown: boolean;
}

/**
 * A tab that comes in sight takes the focus from the sidebar or from a hidden tab, and puts it where it last was in this tab. One
 * that the user puts beside another also takes it from that, if one writes there. When the page starts, the focus belongs to the
 * tab in front.
 */
function Layer({ pane, shown, className, ...props }: LayerProps) {
  const layer = useRef<HTMLDivElement>(null);
  /** Where the focus was, and whether that could be seen: after a click on a button it cannot, nor does its tooltip show. */
  const last = useRef<[HTMLElement | null, boolean]>(null);
  const wasMounted = useRef(false);
  const isMain = pane === 'main';
  // The browser drops the focus of a hidden field without a blur event, and the field would not save what was typed.
  useLayoutEffect(() => {
    const at = document.activeElement;
    if (!shown && at instanceof HTMLElement && layer.current!.contains(at)) at.blur();
  }, [shown]);
  useLayoutEffect(() => {
    if (!shown) return;
    return () => {
      // A card that was picked up goes back, as when the window is hidden. It would lie over the next screen and take its keys.
      window.dispatchEvent(new Event('visibilitychange'));
      markUserDone(); // the next screen shows at once what was changed in this one
    };
  }, [shown]);
  useEffect(() => {
    const isPutBeside = !isMain && wasMounted.current;
    wasMounted.current = true;
    if (!shown) return;
    function takeFocusFrom(places: string): void {
      const { activeElement: at, body } = document;
      const isFree = !at || at === body || at.closest(places) !== null;
      const isChosen = isPutBeside && !layer.current!.contains(at) && layer.current!.querySelector(BOX) !== null;
      if (!isFree && !isChosen) return;
      const place = last.current;
      const [back, focusVisible] = place ?? [layer.current!.querySelector<HTMLElement>('[data-first-focus]'), true];
      layer.current!.focus({ preventScroll: true });
      last.current = place; // a dialog that is still open takes the focus back, and the next try needs the place
      if (layer.current!.contains(back)) back!.focus({ preventScroll: true, focusVisible }); // does nothing when it has been disabled
    }
    if (isMain || isPutBeside) takeFocusFrom(LEFT_PLACES);
    // The menu whose choice has opened this tab cannot return the focus to a tab that is now hidden.
    return afterFocusReturn(() => takeFocusFrom(FREE_PLACES));
  }, [shown, isMain]);
  return (
    // The Tab key follows the reading order. It would skip an element that has both a place in that order and a `tabindex`.
    <div className={cx('contents', isMain && '[reading-order:-1]')}>
      <div
        className={cx(
          'absolute inset-[anchor(inside)] contain-strict',
          isMain ? '[position-anchor:--main-pane]' : '[position-anchor:--split-pane]',
          className,
        )}
      >
        <div
          ref={layer}
          role="tabpanel"
          tabIndex={-1}
          data-tab-layer={pane}
          data-unseen={shown ? undefined : ''}
          aria-hidden={!shown || undefined} // or a screen reader would list the empty layers
          onKeyDown={giveKeysToList}
          onFocus={() => {
            const at = document.activeElement as HTMLElement; // a terminal's first field passes the focus on at once
            last.current = [at, at.matches(':focus-visible')];
          }}
          className="h-full outline-none"
          {...props}
        />
      </div>
    </div>
  );
}

/**
 * All tabs in layers, which lie over the panes, so that a tab goes on undisturbed when it changes its pane. Those that are
 * not in sight keep their place in the layout: a terminal has its size and a list its scroll position when they come back.
 */
export const TabStack = ({ tabs, activeTabId, splitTabId, serverOrigin }: TabStackProps) =>
  tabs.toSorted(byId).map(tab => {
    const pane = tab.id === splitTabId ? 'split' : 'main';
    const shown = pane === 'split' || tab.id === activeTabId;
    return (
      <Layer key={tab.id} data-tab={tab.id} aria-label={tab.title} pane={pane} shown={shown} {...(!shown && hidden(tab))}>
        <ViewErrorBoundary>
          <Suspense fallback={<ViewSkeleton />}>
            <TabView tab={tab} active={shown} serverOrigin={serverOrigin} />
          </Suspense>
        </ViewErrorBoundary>
      </Layer>
    );
  });
