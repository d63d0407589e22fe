// The open tabs and their arrangement, the current project, and what the details pane shows.
import { create } from 'zustand';
import { persist } from 'zustand/middleware';
import { SOURCES } from '#contract/data.js';
import { isRecord, listOf, recordOf, textOf } from '#contract/values.js';
import { tellPage } from '../api/page-events.js';
import type { ProjectSummary } from '../api/projects.js';
import { isV4, sourceOf, type Source } from '../api/source.js';
import type { TaskDetail } from '../api/task-detail.js';
import { persistedIn } from './stored-values.js';
import { HOME_TAB, aboutKind, completeTab, readTab, type NewTab, type Tab, type TabParams } from './tabs.js';
import { isTerminalRunning, killTabTerminalSessions, tabOfTerminal, terminalOfProcess } from './terminal-sessions.js';

/** An agent's session that the details pane continues in a terminal. */
export interface ResumeTarget {
  uuid: string;
  /** The agent tool's own id for the session. */
  resumeId: string;
  toolId: string;
  cli: string;
  cwd: string | null;
  /** The process that has the session open, if known. */
  pid: number | null;
  title: string;
  /** Whether the session is still running elsewhere, so that it has to be forked. */
  fork: boolean;
}

export interface ResumedSession extends ResumeTarget {
  /** The key of its terminal, which continues to run while the details pane shows something else. */
  sessionKey: string;
}

/** The key of the terminal in which the details pane continues a session. */
export const resumeKey = (uuid: string, fork = false): string => `resume:${uuid}${fork ? ':fork' : ''}`;

/**
 * Finds the terminal in which the details pane already runs this session, or a fork of it. The lists of sessions do not say where
 * a session runs, and ask for a fork of each running one. Without this check, the pane would fork its own session.
 */
function resumed(target: ResumeTarget): ResumedSession {
  const { uuid, pid } = target;
  // A fork is a session of its own. Only its process leads to its terminal.
  const ownKey = pid && terminalOfProcess(pid);
  if (ownKey && ownKey.startsWith('resume:')) return { ...target, fork: false, sessionKey: ownKey };
  for (const fork of [false, true]) {
    const sessionKey = resumeKey(uuid, fork);
    if (isTerminalRunning(sessionKey)) return { ...target, fork, sessionKey };
  }
  return { ...target, sessionKey: resumeKey(uuid, target.fork) };
}

/** The part of the state that is stored and restored after a restart. */
interface Saved {
  /** In the order of the tab strip; never empty. */
  tabs: Tab[];
  activeTabId: string;
  /** The tab that is shown beside the active one. */
  splitTabId: string | null;
  leftCollapsed: boolean;
  rightCollapsed: boolean;
  project: ProjectSummary | null;
}

export interface Workbench extends Saved {
  /** The projects of the desktop server come first. */
  projects: ProjectSummary[];
  /** The servers whose projects are not loaded yet, or could not be loaded the last time. */
  unlisted: readonly Source[];
  /** The task in the details pane. */
  quickTask: Pick<TaskDetail, 'id' | 'source'> | null;
  resumeTarget: ResumedSession | null;

  /**
   * Activates the tab with this id, or adds it, and returns the id. A tab that is open already keeps its title and params. A tab
   * that the user did not ask for opens in the background, so that it does not take the keyboard focus.
   */
  openTab: (tab: NewTab, options?: { inBackground?: boolean }) => string;
  /** Also ends the tab's terminals. */
  closeTab: (id: string) => void;
  activateTab: (id: string) => void;
  renameTab: (id: string, title: string) => void;
  /** Changes some of the params; undefined removes one. */
  updateTabParams: (id: string, patch: TabParams) => void;
  openInSplit: (id: string) => void;
  closeSplit: () => void;
  toggleLeft: () => void;
  toggleRight: () => void;
  /** Replaces the server's earlier list. If the current project is missing in its own server's list, there is none any more. */
  setProjects: (source: Source, listed: readonly ProjectSummary[]) => void;
  /** Keeps the server's earlier list. */
  setUnlisted: (source: Source) => void;
  setProject: (project: ProjectSummary) => void;
  /** A task opens the details pane; null does not close it. */
  setQuickTask: (task: Workbench['quickTask']) => void;
  /** Creates a new object even for the same session, so that its terminal gets the keyboard focus again. */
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

const savedOf = ({ tabs, activeTabId, splitTabId, leftCollapsed, rightCollapsed, project }: Saved): Saved => ({
  tabs: tabs.flatMap(tab => readTab(tab) ?? []), // without the orders to agents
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

/** Drops only the values with the wrong form. One of them could otherwise break every start. */
function restored(stored: unknown): Saved {
  const { tabs, activeTabId, splitTabId, leftCollapsed, rightCollapsed, project } = recordOf(stored);
  const readable = listOf(tabs).flatMap(tab => readTab(tab) ?? []);
  const kept = readable.length > 0 ? readable : [HOME_TAB];
  const keptId = (id: unknown) => kept.find(tab => tab.id === id)?.id;
  const active = keptId(activeTabId) ?? kept[0]!.id;
  return {
    tabs: kept,
    activeTabId: active,
    splitTabId: splitTabId === active ? null : (keptId(splitTabId) ?? null),
    leftCollapsed: leftCollapsed === true,
    rightCollapsed: rightCollapsed === true,
    project: readProject(project),
  };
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
        if (!tabs.some(tab => tab.id === id)) return; // a message may offer a tab that was closed meanwhile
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

/** Closes the tabs of agents that the user has neither started nor looked at, if `mayGo` allows it. */
export function closeUnseenRuns(mayGo: (run: Tab<'terminal'>) => boolean): void {
  for (const tab of useWorkbench.getState().tabs) {
    if (tab.kind !== 'terminal' || !tab.params?.unseenRun || !mayGo(tab)) continue;
    // The next click would hit another tab, so these are left for the next call.
    if (document.querySelector('[role="tablist"]:hover, [data-opens-tabs]:hover')) return;
    useWorkbench.getState().closeTab(tab.id);
  }
}

// These agents have ended with the app. Their tabs would start new ones.
closeUnseenRuns(() => true);

/** Brings a terminal tab to the front, and gives its agent the keyboard focus. */
export function showAgent(tabId: string): void {
  useWorkbench.getState().activateTab(tabId);
  tellPage('qv:agent-shown', tabId);
}

/** The terminal tab in which an agent's process runs. */
export function tabOfProcess(pid: unknown): Tab | undefined {
  const terminal = typeof pid === 'number' && terminalOfProcess(pid);
  return terminal ? useWorkbench.getState().tabs.find(({ id }) => id === tabOfTerminal(terminal)) : undefined;
}

/** Brings this tab to the front. False if there is none. */
export function showProcess(pid: unknown): boolean {
  const tab = tabOfProcess(pid);
  if (!tab) return false;
  showAgent(tab.id);
  return true;
}

/** The server of a project. Undefined if no server has listed the project yet, since a guess could be wrong. */
export const sourceOfProject =
  (uniqId: string | null | undefined) =>
  ({ project, projects }: Pick<Workbench, 'project' | 'projects'>): Source | undefined =>
    [project, ...projects].find(known => known?.uniqId === uniqId)?.source;

/** Whether a tab of this kind is in front, or beside the one in front. */
export const isKindInSight = (kind: Tab['kind']): boolean => {
  const { tabs, activeTabId, splitTabId } = useWorkbench.getState();
  return tabs.some(tab => tab.kind === kind && (tab.id === activeTabId || tab.id === splitTabId));
};

/** Whether the active tab allows the details pane to show the resumed session. */
export const isResumeShown = ({ tabs, activeTabId }: Pick<Workbench, 'tabs' | 'activeTabId'>): boolean =>
  tabs.some(({ id, kind }) => id === activeTabId && aboutKind(kind).resumes);
