import { Suspense, useEffect, useLayoutEffect, useRef, type ComponentProps } from 'react';
import { markUserDone } from '../api/user-busy.js';
import { cx } from '../kit/cx.js';
import { afterFocusReturn, isTextField } from '../kit/focus-return.js';
import { giveKeysToList } from '../kit/scroll-keys.js';
import { ViewErrorBoundary } from '../shared/tabs/ViewErrorBoundary.js';
import { ViewSkeleton } from '../shared/tabs/ViewSkeleton.js';
import { aboutKind, showsDevServer, type Tab } from '../stores/tabs.js';
import { BOX } from './follow-writing.js';
import { TabView } from './TabView.js';

export interface TabStackProps {
  tabs: readonly Tab[];
  activeTabId: string;
  /** Shown beside the active tab. */
  splitTabId: string | null;
  serverOrigin: string;
}

/** Attributes that mark the element which a layer covers. */
export const MAIN_PLACE = '[anchor-name:--main-pane]';
export const SPLIT_PLACE = '[anchor-name:--split-pane]';

function hidden(tab: Tab): { className: string; inert?: true } {
  // Agents work in previews that are out of sight. An invisible page gets no animation frames and no screenshots, and with
  // `opacity: 0` every second screenshot fails. With a filter, the browser still draws the page.
  if (showsDevServer(tab)) return { className: '-z-1 [filter:opacity(0)]', inert: true };
  // `content-visibility` is the fastest way to hide a tab. `visibility` is inherited, so it would restyle every element in it.
  return { className: aboutKind(tab.kind).embeds ? 'invisible' : '-z-1 [content-visibility:hidden]' };
}

/** A tab that comes into sight takes the focus from these places. */
const FREE_PLACES = '[data-unseen], [data-opens-tabs]';
/** The details pane follows the active tab. Something that was just chosen there keeps the focus. */
const LEFT_PLACES = `${FREE_PLACES}, [data-follows-tab]`;

/** The order of the layers never changes, since an embedded page reloads when it moves in the document. */
const byId = (a: Tab, b: Tab) => (a.id < b.id ? -1 : 1);

interface LayerProps extends ComponentProps<'div'> {
  pane: 'main' | 'split';
  shown: boolean;
}

/**
 * A tab that comes into sight takes the focus from the sidebar or from a hidden tab, and returns it to where it last was in this
 * tab. If the user puts the tab beside another one, it also takes the focus from a text field there. When the page starts, the
 * active tab gets the focus.
 */
function Layer({ pane, shown, className, ...props }: LayerProps) {
  const layer = useRef<HTMLDivElement>(null);
  /** Where the focus was. */
  const last = useRef<HTMLElement>(null);
  const wasMounted = useRef(false);
  const isMain = pane === 'main';
  // When a field is hidden, the browser removes the focus without a blur event, so the field would not save its text.
  useLayoutEffect(() => {
    const at = document.activeElement;
    if (!shown && at instanceof HTMLElement && layer.current!.contains(at)) at.blur();
  }, [shown]);
  useLayoutEffect(() => {
    if (!shown) return;
    return () => {
      // Ends a drag, as when the window is hidden. Otherwise the card would lie over the next screen and take its keys.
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
      const back = place ?? layer.current!.querySelector<HTMLElement>('[data-first-focus]');
      layer.current!.focus({ preventScroll: true });
      last.current = place; // kept for the next try, since an open dialog may take the focus back
      if (!back || !layer.current!.contains(back)) return;
      // The browser shows a ring, and so a tooltip, after keys. It takes a click on a tab for one, as that does not move the focus.
      const isClick = window.event instanceof MouseEvent && window.event.detail > 0 && !isTextField(back);
      back.focus({ preventScroll: true, ...(isClick && { focusVisible: false }) }); // does nothing if the element was disabled
    }
    if (isMain || isPutBeside) takeFocusFrom(LEFT_PLACES);
    // The menu from which this tab was opened cannot return the focus to a hidden tab.
    return afterFocusReturn(() => takeFocusFrom(FREE_PLACES));
  }, [shown, isMain]);
  return (
    // The Tab key follows the reading order, but skips elements that have both a position in it and a `tabindex`.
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
          aria-hidden={!shown || undefined} // otherwise a screen reader would list the empty layers
          onKeyDown={giveKeysToList}
          onFocus={() => {
            last.current = document.activeElement as HTMLElement; // a terminal's first field passes the focus on at once
          }}
          className="h-full outline-none"
          {...props}
        />
      </div>
    </div>
  );
}

/**
 * All tabs, in layers over the panes, so that a tab is not disturbed when it moves to another pane. Hidden tabs keep their place
 * in the layout, so a terminal keeps its size and a list its scroll position.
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
