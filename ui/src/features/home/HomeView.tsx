// The Home tab: the threads, and beside them the open chat, or the message box for a new one above the widgets.
import { useCallback, useEffect, useState } from 'react';
import { Folder, PanelLeft, Plus } from 'lucide-react';
import { useShallow } from 'zustand/react/shallow';
import { Button } from '../../kit/button.js';
import { cx } from '../../kit/cx.js';
import { IconButton } from '../../kit/icon-button.js';
import { ScrollArea } from '../../kit/scroll-area.js';
import { View, ViewHeader, useNarrowerThan } from '../../kit/view.js';
import { lazyView } from '../../shared/tabs/lazy-view.js';
import { findChat, type HomeChatStore } from '../../stores/chat/chat-store.js';
import { useHomeChat } from '../../stores/chat/home-chat.js';
import { readStored, writeStored } from '../../stores/stored-values.js';
import { useWorkbench } from '../../stores/workbench.js';
import { NO_PROJECT_LABEL } from './chat-choices.js';
import { ChatBody } from './ChatBody.js';
import { AddWidgetMenu, ThreadMenu } from './header-menus.js';
import { focusMessageBox } from './composer/message-box.js';
import { HomeHero } from './HomeHero.js';
import { ThreadList } from './ThreadList.js';
import { loadHomeLayout, saveHomeLayout, type HomeLayout } from './widgets/home-layout.js';

/**
 * Both views are loaded on first use, with null passed as what stands in for them until then.
 */
const SideChatPanel = lazyView(async () => (await import('./SideChatPanel.js')).SideChatPanel, null);
const WidgetGrid = lazyView(async () => (await import('./widgets/WidgetGrid.js')).WidgetGrid, null);

const THREADS_OPEN_KEY = 'qv.home.threadsOpen';
/** The minimum width of the pane for showing the threads beside the chat, without and with a side chat. */
const ROOM_FOR_THREADS = 660;
/**
 * A pane of 800 has room for the threads alone (800 is not below 660), but not with a side chat as
 * well (800 is below 1040).
 */
const ROOM_FOR_ALL = 1040;

/** If there is no room, the threads are shown over the chat, only on request, and without changing the stored choice. */
function useThreadsOpen(cramped: boolean) {
  // Only the stored text "false" hides the threads, so they are shown when nothing has been stored
  // yet.
  const [docked, setDocked] = useState(() => readStored(THREADS_OPEN_KEY) !== 'false');
  const [floating, setFloating] = useState(false);
  function toggle() {
    // This branch returns before the write below, which keeps the stored choice as it was for when
    // there is room again.
    if (cramped) return setFloating(!floating);
    setDocked(!docked);
    // `docked` still has the value of this render, so `!docked` here is the same value that was
    // just set.
    writeStored(THREADS_OPEN_KEY, String(!docked));
  }
  // `dismiss` keeps its identity between renders, because it is handed down to the memoised thread
  // rows as `onLeave`. It closes the floating list and leaves a docked one open.
  return { open: cramped ? floating : docked, toggle, dismiss: useCallback(() => setFloating(false), []) };
}

/** A side chat exists only while its panel is open, and the panel only while its chat is. */
function useSideChat(chatId: string | undefined) {
  // `of` is the thread for which the side chat was opened, `id` the side chat itself.
  const [side, setSide] = useState<{ id: string; of: string } | null>(null);
  // Set during rendering, so React renders again before it shows a panel that belongs to another
  // thread. With side { id: 's', of: 'a' } and thread 'b' now open, side becomes null and the
  // cleanup below removes 's'.
  if (side && side.of !== chatId) setSide(null);
  useEffect(() => {
    // The cleanup is the one place here that deletes a side chat. It runs when `side` is closed,
    // replaced by another or unmounted with the screen, so the handlers need only change the
    // state.
    if (side) return () => useHomeChat.getState().remove(side.id);
  }, [side]);
  function open(of: string) {
    const id = useHomeChat.getState().openSide(of);
    // Without an id from the store there is no side chat, and the panel stays closed or closes.
    setSide(id ? { id, of } : null);
  }
  // Focus goes back to the message box, since the panel that held it disappears.
  const close = useCallback(() => {
    setSide(null);
    focusMessageBox();
  }, []);
  return { id: side?.id, open, close };
}

/** The open chat without its messages, so that the screen does not render with each piece of a reply. */
function activeChatFacts(store: HomeChatStore) {
  // Used with useShallow, which compares the fields one by one. A piece of a reply makes a new
  // chat object, but these five values stay equal, so the screen is left alone. Adding a field
  // that changes with each piece, such as the messages, would undo this.
  const chat = findChat(store, store.activeId);
  return chat && { id: chat.id, title: chat.title, cli: chat.cli, running: chat.running, projectName: chat.projectName };
}

/**
 * The open chat decides what the pane shows and which actions its header has; without one, it is
 * the hero and the widgets. Opening a side chat raises the width that the threads need, so a
 * docked list can turn into a floating one, which starts hidden.
 */
function HomeScreen() {
  const chat = useHomeChat(useShallow(activeChatFacts));
  const newChat = useHomeChat(state => state.newChat);
  const project = useWorkbench(state => state.project);
  const [layout, setLayout] = useState(loadHomeLayout);
  const side = useSideChat(chat?.id);
  const cramped = useNarrowerThan(side.id ? ROOM_FOR_ALL : ROOM_FOR_THREADS);
  const threads = useThreadsOpen(cramped);

  // For a finished change. The grid also gets plain `setLayout` as `onChange`, which updates the
  // screen without saving.
  function commitLayout(next: HomeLayout) {
    setLayout(next);
    saveHomeLayout(next);
  }

  // A chat gets actions for threads; the start screen gets the menu for adding widgets, which
  // commits its layout right away.
  const actions = chat ? (
    <>
      <Button kind="quiet" aria-label="New thread" icon={<Plus />} onClick={newChat} className="@max-[480px]:[&>span]:hidden">
        New thread
      </Button>
      <ThreadMenu chat={chat} sideOpen={Boolean(side.id)} onOpenSide={() => side.open(chat.id)} />
    </>
  ) : (
    <AddWidgetMenu layout={layout} onCommit={commitLayout} />
  );

  // Escape pressed anywhere inside bubbles up to here and closes a floating thread list. A docked
  // one ignores it, as does a click outside, whose backdrop exists only while the list floats.
  return (
    <div onKeyDown={({ key }) => key === 'Escape' && threads.dismiss()} className="relative flex min-h-0 flex-1">
      {threads.open && cramped && <div onClick={threads.dismiss} className="absolute inset-0 top-[45px] z-30 bg-black/20" />}
      {threads.open && (
        <div className={cx('w-64 flex-none border-r bg-background', cramped && 'absolute top-[45px] bottom-0 z-30')}>
          <ThreadList onLeave={threads.dismiss} />
        </div>
      )}
      <div className="@container flex min-w-0 flex-1 flex-col">
        <ViewHeader actions={actions}>
          <IconButton
            label={threads.open ? 'Hide threads' : 'Show threads'}
            icon={<PanelLeft />}
            onClick={threads.toggle}
            className="-ml-1"
          />
          <nav aria-label="Breadcrumb" className="flex w-0 grow-[999] items-center gap-1.5 text-muted-foreground">
            <Folder />
            <span dir="auto" className="max-w-2/5 flex-none truncate">
              {chat ? (chat.projectName ?? NO_PROJECT_LABEL) : (project?.name ?? 'Home')}
            </span>
            <span aria-hidden className="text-faint">
              /
            </span>
            <h1 dir="auto" className="truncate font-medium text-foreground">
              {chat?.title ?? 'New thread'}
            </h1>
          </nav>
        </ViewHeader>
        {chat ? (
          <ChatBody chatId={chat.id} />
        ) : (
          <ScrollArea className="flex-1">
            <div className="mx-auto flex max-w-[1120px] flex-col gap-12 px-6 pt-[12vh] pb-10 @max-[480px]:px-3">
              <HomeHero />
              <WidgetGrid layout={layout} onChange={setLayout} onCommit={commitLayout} />
            </div>
          </ScrollArea>
        )}
      </div>
      {side.id && chat && (
        <div className="w-96 flex-none border-l bg-background @max-[720px]:absolute @max-[720px]:inset-0 @max-[720px]:z-40 @max-[720px]:w-auto @max-[720px]:border-l-0">
          <SideChatPanel sideId={side.id} chatId={chat.id} onClose={side.close} />
        </div>
      )}
    </div>
  );
}

export const HomeView = () => (
  <View>
    <HomeScreen />
  </View>
);
