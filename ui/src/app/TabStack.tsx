import { Suspense } from 'react';
import { cx } from '../kit/cx.js';
import { ViewErrorBoundary } from '../shared/ViewErrorBoundary.js';
import { ViewSkeleton } from '../shared/ViewSkeleton.js';
import type { Tab } from '../stores/tabs.js';
import { TabView } from './TabView.js';

export interface TabStackProps {
  tabs: readonly Tab[];
  shownId: string;
  serverOrigin: string;
}

/**
 * Tabs in layers, one of them in sight. The others keep their place in the layout, so that a terminal has its size and a
 * list its scroll position when they come back.
 */
export const TabStack = ({ tabs, shownId, serverOrigin }: TabStackProps) => (
  <div className="relative h-full">
    {tabs.map(tab => (
      <div key={tab.id} className={cx('absolute inset-0 contain-strict', tab.id !== shownId && 'invisible')}>
        <ViewErrorBoundary>
          <Suspense fallback={<ViewSkeleton />}>
            <TabView tab={tab} active={tab.id === shownId} serverOrigin={serverOrigin} />
          </Suspense>
        </ViewErrorBoundary>
      </div>
    ))}
  </div>
);
