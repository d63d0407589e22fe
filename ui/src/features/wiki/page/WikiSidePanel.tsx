import { useState } from 'react';
import type { Source } from '../../../api/source.js';
import type { WikiLink, WikiPage } from '../../../api/wiki-records.js';
import { Tab, TabList, TabPanel, Tabs } from '../../../kit/tabs.js';
import { WikiActionsPanel } from './WikiActionsPanel.js';
import { WikiCommentsPanel } from './WikiCommentsPanel.js';
import { WikiHistoryPanel } from './WikiHistoryPanel.js';
import { WikiLinksPanel } from './WikiLinksPanel.js';
import { WikiReviewPanel } from './WikiReviewPanel.js';

const PANELS = ['comments', 'actions', 'review', 'history', 'links'] as const;
export type PanelName = (typeof PANELS)[number];
export const isPanelName = (name: string): name is PanelName => PANELS.some(panel => panel === name);

interface WikiSidePanelProps {
  /** The panel stays mounted while it is hidden, so that a half-written comment is not lost. */
  hidden: boolean;
  panel: PanelName;
  onPanel: (panel: PanelName) => void;
  doc: WikiPage;
  links: readonly WikiLink[];
  source: Source;
  now: number;
  reloads: number;
  /** A panel has changed the page itself. */
  onChanged: () => void;
}

const scrolling = 'min-h-0 flex-1 overflow-y-auto focus-inset';

/** Beside the page, or below it in a narrow pane. */
export function WikiSidePanel({ hidden, panel, onPanel, doc, links, source, now, reloads, onChanged }: WikiSidePanelProps) {
  const [openComments, setOpenComments] = useState(0);
  const [openActions, setOpenActions] = useState(0);
  const page = { docId: doc.id, source };
  return (
    <aside
      aria-label="Page details"
      hidden={hidden}

      className="w-[352px] flex-none border-l @max-[720px]:h-2/5 @max-[720px]:w-auto @max-[720px]:border-t @max-[720px]:border-l-0"
    >
      <Tabs value={panel} onValueChange={name => isPanelName(name) && onPanel(name)} className="flex h-full flex-col">
        <TabList className="flex-none flex-wrap gap-x-2.5! gap-y-0! px-3 pt-1">
          <Tab value="comments" count={openComments}>
            Comments{' '}
          </Tab>
          <Tab value="actions" count={openActions}>
            Actions{' '}
          </Tab>
          <Tab value="review">Review</Tab>
          <Tab value="history">History</Tab>
          <Tab value="links">Links</Tab>
        </TabList>
        {/* These two are always mounted, as they count their open entries. */}
        <TabPanel value="comments" forceMount hidden={panel !== 'comments'} className={scrolling}>
          <WikiCommentsPanel {...page} reloads={reloads} canComment={doc.caps.comment} now={now} onCount={setOpenComments} />
        </TabPanel>
        <TabPanel value="actions" forceMount hidden={panel !== 'actions'} className={scrolling}>
          <WikiActionsPanel {...page} reloads={reloads} canEdit={doc.caps.edit} onCount={setOpenActions} />
        </TabPanel>
        <TabPanel value="review" className={scrolling}>
          <WikiReviewPanel doc={doc} source={source} now={now} onChanged={onChanged} />
        </TabPanel>
        <TabPanel value="history" className={scrolling}>
          <WikiHistoryPanel {...page} reloads={reloads} canEdit={doc.caps.edit} now={now} onRestored={onChanged} />
        </TabPanel>
        <TabPanel value="links" className={scrolling}>
          <WikiLinksPanel {...page} links={links} />
        </TabPanel>
      </Tabs>
    </aside>
  );
}
