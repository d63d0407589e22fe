// The window, from left to right: sidebar, then the tab strip above the panes.
import { useEffect, useRef } from 'react';
import { X } from 'lucide-react';
import { useAnswer, useAnswerInSight } from '../api/answer.js';
import { fetchMyProfile, fullNameOf } from '../api/profile.js';
import { BesideTab } from '../api/renewal.js';
import { IconButton } from '../kit/icon-button.js';
import { cx } from '../kit/cx.js';
import { ScrollArea } from '../kit/scroll-area.js';
import { Split, SplitHandle, SplitPane } from '../kit/split.js';
import { activeTabLayer } from '../shared/tabs/active-layer.js';
import { ViewErrorBoundary } from '../shared/tabs/ViewErrorBoundary.js';
import { lazyView } from '../shared/tabs/lazy-view.js';
import { inboxClaim } from '../stores/inbox-account.js';
import { useThemeMode } from '../stores/theme-mode.js';
import { setWorkspaceAccent } from '../stores/theme.js';
import { refreshMissingProjects, refreshProjects } from '../stores/use-project.js';
import { useWorkbench } from '../stores/workbench.js';
import { ContextPanel } from './context/ContextPanel.js';
import { CommandPalette } from './palette/CommandPalette.js';
import { Sidebar } from './Sidebar.js';
import { TabIcon } from '../shared/tabs/TabIcon.js';
import { MAIN_PLACE, SPLIT_PLACE, TabStack } from './TabStack.js';
import { TabStrip } from './TabStrip.js';
import { V4SessionBanner } from './V4SessionBanner.js';
import { useAgentPreviewOpen } from './use-agent-preview-open.js';
import { useDetailsFocus } from './use-details-focus.js';
import { useGoToShortcuts } from './use-go-to-shortcuts.js';

const BackgroundWork = lazyView(async () => (await import('./BackgroundWork.js')).BackgroundWork, null);

/** The data that the frame needs from the start. */
function useStart() {
  const { value: info } = useAnswer(() => window.qv.info(), []);
  const { value: profile } = useAnswerInSight(fetchMyProfile, []);
  useEffect(() => {
    if (profile) setWorkspaceAccent(profile.theme_color);
  }, [profile]);
  useEffect(() => {
    void refreshProjects();
    window.addEventListener('focus', refreshMissingProjects);
    return () => window.removeEventListener('focus', refreshMissingProjects);
  }, []);
  // Stores the user's email while the session lasts. If the email has changed at the next sign-in, the user is still recognised.
  useEffect(() => {
    inboxClaim.reload().catch(() => {}); // the inbox tries again by itself
  }, [profile?.email]);
  return {
    serverOrigin: info?.serverOrigin ?? '',
    platform: info?.platform ?? '',
    userName: profile ? fullNameOf(profile) : '',
    userEmail: profile?.email ?? '',
  };
}

function Panes({ serverOrigin }: { serverOrigin: string }) {
  const tabs = useWorkbench(state => state.tabs);
  const activeTabId = useWorkbench(state => state.activeTabId);
  const splitTabId = useWorkbench(state => state.splitTabId);
  const closeSplit = useWorkbench(state => state.closeSplit);
  const resuming = useWorkbench(state => state.resumeTarget !== null);
  const contextHidden = useWorkbench(state => state.rightCollapsed);
  const active = tabs.find(tab => tab.id === activeTabId);
  const split = tabs.find(tab => tab.id === splitTabId);
  const details = useRef<HTMLDivElement>(null);
  useDetailsFocus(details);
  return (
    // With only one pane, the Tab key follows the page's own order.
    <Split className={cx('relative isolate min-h-0 flex-1', split && '[reading-flow:source-order]')}>
      <SplitPane id="main" minSize="25%">
        <div className={cx('h-full', MAIN_PLACE)} />
      </SplitPane>
      {split && (
        <>
          <SplitHandle className="z-1" />
          <SplitPane id="split" minSize="25%" className="flex flex-col">
            {/* In a bar of its own, since the top right corner of a screen has the screen's own buttons. */}
            <header className="flex h-8 flex-none items-center gap-2 border-b pr-1 pl-3 text-muted-foreground">
              <TabIcon kind={split.kind} />
              <h2 dir="auto" className="min-w-0 flex-1 truncate text-left">
                {split.title}
              </h2>
              <IconButton
                label="Close split view"
                size="sm"
                icon={<X />}
                onClick={() => {
                  activeTabLayer()?.focus();
                  closeSplit();
                }}
              />
            </header>
            <div className={cx('flex-1', SPLIT_PLACE)} />
          </SplitPane>
        </>
      )}
      <TabStack tabs={tabs} activeTabId={activeTabId} splitTabId={split?.id ?? null} serverOrigin={serverOrigin} />
      {/* The Agent Board shows its own details. It needs the pane only for a resumed session. */}
      {active && !contextHidden && (active.kind !== 'agents' || resuming) && (
        <>
          <SplitHandle />
          <SplitPane id="context" defaultSize="26%" minSize="18%" maxSize="45%">
            <aside aria-label="Details" data-follows-tab className="h-full">
              <ScrollArea
                className="h-full"
                viewportRef={details}
                // A task has buttons at the bottom. What the user types stays above them, as does the button that saves a long
                // text.
                viewportClassName="scroll-pb-13 has-[:is(textarea,[contenteditable]):focus]:scroll-pb-24 [&>div]:h-full"
                viewportProps={{ role: 'group', 'aria-label': 'Details' }}
              >
                <ViewErrorBoundary about={activeTabId}>
                  <BesideTab value={active.id}>
                    <ContextPanel tab={active} />
                  </BesideTab>
                </ViewErrorBoundary>
              </ScrollArea>
            </aside>
          </SplitPane>
        </>
      )}
    </Split>
  );
}

export function WorkbenchRoot() {
  useThemeMode();
  useGoToShortcuts();
  useAgentPreviewOpen();
  const { serverOrigin, platform, userName, userEmail } = useStart();
  const sidebarHidden = useWorkbench(state => state.leftCollapsed);
  return (
    <div className={`flex h-full platform-${platform}`}>
      {!sidebarHidden && <Sidebar userName={userName} userEmail={userEmail} serverOrigin={serverOrigin} />}
      <div className="flex min-w-0 flex-1 flex-col">
        <TabStrip />
        <main className="flex min-h-0 flex-1 flex-col">
          <V4SessionBanner />
          <Panes serverOrigin={serverOrigin} />
        </main>
      </div>
      <CommandPalette />
      <BackgroundWork />
    </div>
  );
}
