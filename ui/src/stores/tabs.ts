import { isSource, type Source } from '#contract/data.js';
import { isRecord, numberOf } from '#contract/values.js';

/** The screens that exist only once, with the title of their tab and of everything that leads there. */
export const SCREEN_TITLES = {
  home: 'Home',
  inbox: 'Inbox',
  automations: 'Automations',
  repos: 'Git Sync',
  mywork: 'My Work',
  todos: 'To-dos',
  tasks: 'Tasks',
  board: 'Board',
  agents: 'Agent Board',
  threads: 'AI Threads',
  settings: 'Settings',
  wiki: 'Wiki',
} as const;

export type ScreenKind = keyof typeof SCREEN_TITLES;
export type TabKind = ScreenKind | 'task' | 'wiki-page' | 'terminal' | 'web' | 'preview';

// Stored numbers may have been saved as text, and the other way round.
const text = (value: unknown) => (typeof value === 'string' || typeof value === 'number' ? String(value) : undefined);
const number = (value: unknown) => numberOf(value) ?? undefined;
const flag = (value: unknown) => (value === 1 ? value : undefined);
const source = (value: unknown) => (isSource(value) ? value : undefined);

/** The params of each kind of tab, and how each is read from storage. The types below are derived from this table. */
const PARAMS = {
  task: { taskId: number, source },
  'wiki-page': { docId: number, source },
  wiki: { node: text, source, at: number },
  settings: { section: text },
  web: { path: text },
  terminal: {
    toolId: text,
    cwd: text,
    prompt: text,
    session: text,
    projectKey: text,
    taskId: number,
    taskUniqId: text,
    model: text,
    account: text,
    spinoffRef: text,
    /** What an agent was started for on its task, such as "qa". */
    purpose: text,
    autoApprove: flag,
    startHidden: flag,
    unasked: flag,
    /** What has started the agent: the id of an automation, or "qa". Removed when the user looks at the tab. */
    unseenRun: text,
    panes: text,
    source,
  },
  preview: {
    mode: text,
    url: text,
    agentRequest: text,
    projectKey: text,
    projectId: number,
    taskId: number,
    taskKey: text,
    taskSource: source,
    origin: text,
    name: text,
    filePath: text,
    path: text,
    task: text,
    diffMode: text,
    docId: number,
    source,
  },
};

type Read<Readers> = { [Name in keyof Readers]?: Readers[Name] extends (value: unknown) => infer T ? T : never };
export type TabParams<Kind extends TabKind = TabKind> = Kind extends keyof typeof PARAMS ? Read<(typeof PARAMS)[Kind]> : never;

type TitleOf<Kind> = Kind extends ScreenKind ? object : { title: string };
/** A tab for `openTab`. `completeTab` adds the title of a screen, and the id of most tabs. */
export type NewTab<Kind extends TabKind = TabKind> = Kind extends TabKind
  ? { id?: string; kind: Kind; params?: TabParams<Kind> | undefined } & TitleOf<Kind>
  : never;
export type Tab<Kind extends TabKind = TabKind> = NewTab<Kind> & { id: string; title: string };

const isScreen = (kind: string): kind is ScreenKind => Object.hasOwn(SCREEN_TITLES, kind);

/** A stored tab with the params that its kind has; undefined if this version has no such tab. */
export function readTab(stored: unknown): Tab | undefined {
  if (!isRecord(stored)) return undefined;
  const { id, kind, params } = stored;
  if (typeof id !== 'string' || typeof kind !== 'string') return undefined;
  const title = isScreen(kind) ? SCREEN_TITLES[kind] : stored['title'];
  if (typeof title !== 'string') return undefined;
  if (!Object.hasOwn(PARAMS, kind)) return isScreen(kind) ? { id, kind, title } : undefined;
  if (params === undefined) return { id, kind, title } as Tab;
  if (!isRecord(params)) return undefined;
  const read = Object.entries(PARAMS[kind as keyof typeof PARAMS]).map(([name, reader]) => [name, reader(params[name])]);
  return { id, kind, title, params: Object.fromEntries(read.filter(([, value]) => value !== undefined)) } as Tab;
}

export const showsDevServer = (tab: Tab): boolean =>
  tab.kind === 'preview' && tab.params?.mode !== 'file' && tab.params?.mode !== 'wiki';

export const HOME_TAB_ID = 'home';
export const HOME_TAB: Tab = { id: HOME_TAB_ID, kind: 'home', title: SCREEN_TITLES.home };

/** A fixed id, so that the server's own wiki pages open in a single tab. */
export const WIKI_WEB_TAB_ID = 'web-wiki';
export const WIKI_WEB_PATH = '/wiki/docs';

let opened = 0;

const recordTabId = (kind: TabKind, id: number, server?: Source) => `${kind}-${server === 'v4' ? 'v4-' : ''}${id}`;

/** Derived from the task or wiki page, so that opening it again shows the existing tab. */
function tabIdFor({ kind, params }: NewTab): string {
  if (isScreen(kind)) return kind;
  if (kind === 'task' && params?.taskId) return recordTabId(kind, params.taskId, params.source);
  if (kind === 'wiki-page' && params?.docId) return recordTabId(kind, params.docId, params.source);
  return `${kind}-${Date.now()}-${++opened}`;
}

export function completeTab(tab: NewTab): Tab {
  const title = isScreen(tab.kind) ? SCREEN_TITLES[tab.kind] : (tab as Tab).title;
  return { ...tab, id: tab.id ?? tabIdFor(tab), title };
}
