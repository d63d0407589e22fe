// Which tabs are open and where, the current project, and what the details pane shows.
import { create } from 'zustand';
import { persist } from 'zustand/middleware';
import { SOURCES } from '#contract/data.js';
import { isRecord, listOf, recordOf, textOf } from '#contract/values.js';
import { tellPage } from '../api/page-events.js';
import type { ProjectSummary } from '../api/projects.js';
import { isV4, sourceOf, type Source } from '../api/source.js';
import type { TaskDetail } from '../api/task-detail.js';
import { persistedIn } from './stored-values.js';
import { HOME_TAB, completeTab, readTab, type NewTab, type Tab, type TabKind, type TabParams } from './tabs.js';
import { isTerminalRunning, killTabTerminalSessions, terminalOfProcess } from './terminal-sessions.js';

/** An agent's session that the context pane goes on with in a terminal. */
export interface ResumeTarget {
  uuid: string;
  /** The agent tool's own id of it. */
  resumeId: string;
  toolId: string;
  cli: string;
  cwd: string | null;
  /** The process that has it open, if that has told. */
  pid: number | null;
  title: string;
  /** Whether the session still runs elsewhere, so that it has to be forked. */
  fork: boolean;
}

export interface ResumedSession extends ResumeTarget {
  /** The key of its terminal, which runs on while the details pane shows something else. */
  sessionKey: string;
}

const resumeKey = (uuid: string, fork: boolean) => `resume:${uuid}${fork ? ':fork' : ''}`;

/**
 * The details pane goes on with the program that it has started for the session, whatever it has shown since. For the lists, that
 * session is one that works, and they would fork it.
 */
function resumed(target: ResumeTarget): ResumedSession {
  const { uuid, pid } = target;
  // A fork is a session of its own, and only its process tells which terminal it runs in.
  const ownKey = pid && terminalOfProcess(pid);
  if (ownKey && ownKey.startsWith('resume:')) return { ...target, fork: false, sessionKey: ownKey };
  for (const fork of [false, true]) {
    const sessionKey = resumeKey(uuid, fork);
    if (isTerminalRunning(sessionKey)) return { ...target, fork, sessionKey };
  }
  return { ...target, sessionKey: resumeKey(uuid, target.fork) };
}

/** A session that is resumed from them runs beside them. */
export const RESUME_TAB_KINDS: readonly TabKind[] = ['agents', 'task', 'threads', 'board'];

/** The part of the state that is stored and restored after a restart. */
interface Saved {
  /** In the order of the strip; never empty. */
  tabs: Tab[];
  activeTabId: string;
  /** Shown beside the active tab. */
  splitTabId: string | null;
  leftCollapsed: boolean;
  rightCollapsed: boolean;
  project: ProjectSummary | null;
}

export interface Workbench extends Saved {
  /** The desktop server's first. */
  projects: ProjectSummary[];
  /** Servers whose projects are yet to come, or did not come when they were asked last. */
  unlisted: readonly Source[];
  /** The task in the context pane. */
  quickTask: Pick<TaskDetail, 'id' | 'source'> | null;
  resumeTarget: ResumedSession | null;

  /**
   * Activates the tab of this id, or adds it, and returns the id. An open tab keeps its title and params. What the user did not
   * ask for opens in the background: in front, it would take what they are typing elsewhere.
   */
  openTab: (tab: NewTab, options?: { inBackground?: boolean }) => string;
  /** Ends its terminals too. */
  closeTab: (id: string) => void;
  activateTab: (id: string) => void;
  renameTab: (id: string, title: string) => void;
  /** Lays the patch over the params; undefined clears one. */
  updateTabParams: (id: string, patch: TabParams) => void;
  openInSplit: (id: string) => void;
  closeSplit: () => void;
  toggleLeft: () => void;
  toggleRight: () => void;
  /** Takes the place of what the server had listed before. The current project goes only when its own server lacks it. */
  setProjects: (source: Source, listed: readonly ProjectSummary[]) => void;
  /** What the server had listed before stays. */
  setUnlisted: (source: Source) => void;
  setProject: (project: ProjectSummary) => void;
  /** A task opens the context pane; null leaves it as it is. */
  setQuickTask: (task: Workbench['quickTask']) => void;
  /** Each choice makes a new object, also of the same session: then the user wants to write to it again. */
  setResumeTarget: (target: ResumeTarget | null) => void;
}

const initial: Saved = {
  tabs: [HOME_TAB],
  activeTabId: HOME_TAB.id,
  splitTabId: null,
  leftCollapsed: false,
  rightCollapsed: false,
  project: null,
};

/** A restored terminal starts its tool again, but without its prompt: an agent must never start work unasked. */
function withoutOrders(tab: Tab): Tab {
  if (tab.kind !== 'terminal' || !tab.params) return tab;
  const { prompt: _, purpose: __, autoApprove: ___, startHidden: ____, unasked: _____, ...params } = tab.params;
  return { ...tab, params };
}

const savedOf = ({ tabs, activeTabId, splitTabId, leftCollapsed, rightCollapsed, project }: Saved): Saved => ({
  tabs: tabs.map(withoutOrders),
  activeTabId,
  splitTabId,
  leftCollapsed,
  rightCollapsed,
  project,
});

function readProject(stored: unknown): ProjectSummary | null {
  if (!isRecord(stored)) return null;
  const { uniqId, name, shortName } = stored;
  if (typeof uniqId !== 'string' || typeof name !== 'string') return null;
  return { uniqId, name, shortName: textOf(shortName), source: sourceOf(stored) };
}

/** Drops what has the wrong form, and only that: one foreign value would otherwise break every start. */
function restored(stored: unknown): Saved {
  const { tabs, activeTabId, splitTabId, leftCollapsed, rightCollapsed, project } = recordOf(stored);
  const readable = listOf(tabs).flatMap(tab => readTab(tab) ?? []);
  const kept = readable.length > 0 ? readable : [HOME_TAB];
  const keptId = (id: unknown) => kept.find(tab => tab.id === id)?.id;
  const active = keptId(activeTabId) ?? kept[0]!.id;
  return savedOf({
    tabs: kept,
    activeTabId: active,
    splitTabId: splitTabId === active ? null : (keptId(splitTabId) ?? null),
    leftCollapsed: leftCollapsed === true,
    rightCollapsed: rightCollapsed === true,
    project: readProject(project),
  });
}

export const useWorkbench = create<Workbench>()(
  persist<Workbench, [], [], Saved>(
    (set, get) => ({
      ...initial,
      projects: [],
      unlisted: SOURCES,
      quickTask: null,
      resumeTarget: null,

      openTab(tab, { inBackground = tab.kind === 'terminal' && tab.params?.startHidden === 1 } = {}) {
        const opened = completeTab(tab);
        const { id } = opened;
        const { tabs, activateTab } = get();
        const isOpen = tabs.some(open => open.id === id);
        if (!isOpen) set({ tabs: [...tabs, opened], ...(!inBackground && { activeTabId: id }) });
        else if (!inBackground) activateTab(id);
        return id;
      },

      closeTab(id) {
        const { tabs, activeTabId, splitTabId } = get();
        const position = tabs.findIndex(tab => tab.id === id);
        const closed = tabs[position];
        if (!closed) return;
        if (closed.kind === 'terminal') {
          killTabTerminalSessions(id);
          const cwd = closed.params?.cwd;
          if (cwd) window.qv.checkpoints.clear(id, cwd).catch(() => {});
        }
        const others = tabs.filter(tab => tab !== closed);
        const remaining = others.length > 0 ? others : [HOME_TAB];
        const active = id === activeTabId ? remaining[Math.max(position - 1, 0)]!.id : activeTabId;
        set({
          tabs: remaining,
          activeTabId: active,
          splitTabId: splitTabId === id || splitTabId === active ? null : splitTabId,
        });
      },

      activateTab(id) {
        const { tabs, splitTabId } = get();
        if (!tabs.some(tab => tab.id === id)) return; // a toast may offer a tab that has been closed since
        set({ activeTabId: id, splitTabId: splitTabId === id ? null : splitTabId });
      },
      renameTab: (id, title) => set(({ tabs }) => ({ tabs: tabs.map(tab => (tab.id === id ? { ...tab, title } : tab)) })),
      updateTabParams: (id, patch) =>
        set(({ tabs }) => ({
          tabs: tabs.map(tab => (tab.id === id ? ({ ...tab, params: { ...tab.params, ...patch } } as Tab) : tab)),
        })),

      openInSplit(id) {
        const { tabs, activeTabId } = get();
        if (id !== activeTabId) return set({ splitTabId: id });
        const other = tabs.find(tab => tab.id !== id);
        if (other) set({ splitTabId: id, activeTabId: other.id });
      },
      closeSplit: () => set({ splitTabId: null }),
      toggleLeft: () => set(({ leftCollapsed }) => ({ leftCollapsed: !leftCollapsed })),
      toggleRight: () => set(({ rightCollapsed }) => ({ rightCollapsed: !rightCollapsed })),

      setProjects(source, listed) {
        const { projects, project, unlisted } = get();
        const others = projects.filter(other => other.source !== source);
        const isOwn = project?.source === source;
        set({
          projects: isV4({ source }) ? [...others, ...listed] : [...listed, ...others],
          project: isOwn ? (listed.find(({ uniqId }) => uniqId === project.uniqId) ?? null) : project,
          unlisted: unlisted.filter(other => other !== source),
        });
      },
      setUnlisted: source => set(({ unlisted }) => ({ unlisted: [...unlisted.filter(other => other !== source), source] })),
      setProject: project => set({ project }),

      setQuickTask: task =>
        set(({ rightCollapsed }) => ({
          quickTask: task && { id: task.id, source: task.source },
          rightCollapsed: task === null && rightCollapsed,
        })),
      setResumeTarget: target =>
        set({ resumeTarget: target && resumed(target), rightCollapsed: target === null && get().rightCollapsed }),
    }),
    {
      name: 'qv.workbench',
      partialize: savedOf,
      merge: (stored, current) => ({ ...current, ...restored(stored) }),
      storage: persistedIn(),
    },
  ),
);

/** Closes the tabs of agents that nobody has asked for or looked at, where these may go. */
export function closeUnseenRuns(mayGo: (run: Tab<'terminal'>) => boolean): void {
  for (const tab of useWorkbench.getState().tabs) {
    if (tab.kind !== 'terminal' || !tab.params?.unseenRun || !mayGo(tab)) continue;
    // Another tab would come to lie under the next click. The next run closes them.
    if (document.querySelector('[role="tablist"]:hover, [data-opens-tabs]:hover')) return;
    useWorkbench.getState().closeTab(tab.id);
  }
}

// These agents have ended with the app. Their tabs would start new ones.
closeUnseenRuns(() => true);

/** Brings a terminal tab to the front, and gives its agent the keyboard. */
export function showAgent(tabId: string): void {
  useWorkbench.getState().activateTab(tabId);
  tellPage('qv:agent-shown', tabId);
}

/** The terminal tab in which an agent's process runs. */
export function tabOfProcess(pid: unknown): Tab | undefined {
  const terminal = typeof pid === 'number' && terminalOfProcess(pid);
  return terminal ? useWorkbench.getState().tabs.find(({ id }) => `${terminal}::`.startsWith(`${id}::`)) : undefined;
}

/** Brings that tab to the front. False when there is none. */
export function showProcess(pid: unknown): boolean {
  const tab = tabOfProcess(pid);
  if (!tab) return false;
  showAgent(tab.id);
  return true;
}

/** The server of a project. Undefined for one that no server has listed yet: none is ever guessed. */
export const sourceOfProject =
  (uniqId: string | null | undefined) =>
  ({ project, projects }: Pick<Workbench, 'project' | 'projects'>): Source | undefined =>
    [project, ...projects].find(known => known?.uniqId === uniqId)?.source;

/** Whether a tab of this kind is in front, or beside the one in front. */
export const isKindInSight = (kind: Tab['kind']): boolean => {
  const { tabs, activeTabId, splitTabId } = useWorkbench.getState();
  return tabs.some(tab => tab.kind === kind && (tab.id === activeTabId || tab.id === splitTabId));
};

/** Whether the details pane shows the resumed session, if there is one and the pane is open. */
export const isResumeShown = ({ tabs, activeTabId }: Pick<Workbench, 'tabs' | 'activeTabId'>): boolean =>
  tabs.some(({ id, kind }) => id === activeTabId && RESUME_TAB_KINDS.includes(kind));
