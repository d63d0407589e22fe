import { isSource } from '#contract/data.js';
import { isRecord, numberOf, recordOf } from '#contract/values.js';

// Stored numbers may have been saved as text, and the other way round.
const text = (value: unknown) => (typeof value === 'string' || typeof value === 'number' ? String(value) : undefined);
const number = (value: unknown) => numberOf(value) ?? undefined;
const source = (value: unknown) => (isSource(value) ? value : undefined);
/** For a param that names a record of a server. Another server has others, so the tab closes when the user changes to it. */
const record = <T>(read: (value: unknown) => T) => Object.assign((value: unknown) => read(value), { namesRecord: true });
/** For an order, which is never stored. A restored terminal starts its tool again, but an agent must never start work unasked. */
const order = <T>(): T | undefined => undefined;

interface KindOfTab {
  /** For a screen that exists only once: the title of its tab and of everything that leads there. */
  title?: string;
  /** How each param is read from storage. The types below are derived from this. */
  params?: Record<string, ((value: unknown) => unknown) & { namesRecord?: boolean }>;
  /** The param whose record has only one tab, which is shown when the record is opened again. */
  oneFor?: string;
  /** A task that is chosen in this tab is shown in the details pane. */
  showsTask?: boolean;
  /** An agent's session can be resumed from this tab. The details pane shows it. */
  resumes?: boolean;
  /** Its embedded page keeps its size while hidden. */
  embeds?: boolean;
}

/** All kinds of tabs, and what the app knows of each beside its screen and its icon. */
export const TAB_KINDS = {
  home: { title: 'Home' },
  inbox: { title: 'Inbox' },
  automations: { title: 'Automations' },
  repos: { title: 'Git Sync' },
  mywork: { title: 'My Work', showsTask: true },
  todos: { title: 'To-dos' },
  tasks: { title: 'Tasks', showsTask: true },
  board: { title: 'Board', showsTask: true, resumes: true },
  agents: { title: 'Agent Board', resumes: true },
  threads: { title: 'AI Threads', resumes: true },
  settings: { title: 'Settings', params: { section: text } },
  wiki: { title: 'Wiki', params: { node: record(text), source, at: number } },
  task: { params: { taskId: record(number), source }, oneFor: 'taskId', resumes: true },
  'wiki-page': { params: { docId: record(number), source }, oneFor: 'docId' },
  web: { params: { path: record(text) }, embeds: true },
  terminal: {
    params: {
      toolId: text,
      cwd: text,
      prompt: order<string>,
      session: text,
      projectKey: text,
      taskId: record(number),
      taskUniqId: text,
      model: text,
      account: text,
      spinoffRef: text,
      /** What an agent was started for on its task, such as "qa". */
      purpose: order<string>,
      autoApprove: order<1>,
      startHidden: order<1>,
      unasked: order<1>,
      /** What has started the agent: the id of an automation, or "qa". Removed when the user looks at the tab. */
      unseenRun: text,
      panes: text,
      source,
    },
  },
  preview: {
    embeds: true,
    params: {
      mode: text,
      url: text,
      agentRequest: text,
      projectKey: text,
      projectId: record(number),
      taskId: record(number),
      taskKey: text,
      taskSource: source,
      origin: text,
      name: text,
      filePath: record(text),
      path: record(text),
      task: text,
      diffMode: text,
      docId: record(number),
      source,
    },
  },
} satisfies Record<string, KindOfTab>;

export type TabKind = keyof typeof TAB_KINDS;
export type ScreenKind = { [Kind in TabKind]: (typeof TAB_KINDS)[Kind] extends { title: string } ? Kind : never }[TabKind];
export const aboutKind = (kind: TabKind): KindOfTab => TAB_KINDS[kind];

type Read<Readers> = { [Name in keyof Readers]?: Readers[Name] extends (value: unknown) => infer T ? T : never };
type ParamsOf<Row> = Row extends { params: infer Readers } ? Read<Readers> : never;
export type TabParams<Kind extends TabKind = TabKind> = Kind extends TabKind ? ParamsOf<(typeof TAB_KINDS)[Kind]> : never;

type TitleOf<Kind> = Kind extends ScreenKind ? object : { title: string };
/** A tab for `openTab`. `completeTab` adds the title of a screen, and the id of most tabs. */
export type NewTab<Kind extends TabKind = TabKind> = Kind extends TabKind
  ? { id?: string; kind: Kind; params?: TabParams<Kind> | undefined } & TitleOf<Kind>
  : never;
export type Tab<Kind extends TabKind = TabKind> = NewTab<Kind> & { id: string; title: string };

/** A stored tab with the params that its kind has; undefined if this version has no such tab. */
export function readTab(stored: unknown): Tab | undefined {
  const { id, kind, params, title: ownTitle } = recordOf(stored);
  if (typeof id !== 'string' || typeof kind !== 'string' || !Object.hasOwn(TAB_KINDS, kind)) return undefined;
  const { title = ownTitle, params: readers } = aboutKind(kind as TabKind);
  if (typeof title !== 'string') return undefined;
  if (!readers || params === undefined) return { id, kind, title } as Tab;
  if (!isRecord(params)) return undefined;
  const read = Object.entries(readers).map(([name, reader]) => [name, reader(params[name])]);
  return { id, kind, title, params: Object.fromEntries(read.filter(([, value]) => value !== undefined)) } as Tab;
}

/** Whether a tab shows or changes a record of the desktop server. Shells, dev servers and v4 do not depend on that server. */
export function showsDesktopRecord({ kind, params }: Tab): boolean {
  const given = Object.entries(recordOf(params)).filter(([, value]) => value !== undefined);
  const readers = aboutKind(kind).params ?? {};
  const isOnV4 = given.some(([name, value]) => readers[name] === source && value === 'v4');
  return !isOnV4 && given.some(([name]) => readers[name]?.namesRecord);
}

export const showsDevServer = (tab: Tab): boolean =>
  tab.kind === 'preview' && tab.params?.mode !== 'file' && tab.params?.mode !== 'wiki';

export const HOME_TAB_ID = 'home';
export const HOME_TAB: Tab = { id: HOME_TAB_ID, kind: 'home', title: TAB_KINDS.home.title };

/** A fixed id, so that the server's own wiki pages open in a single tab. */
export const WIKI_WEB_TAB_ID = 'web-wiki';
export const WIKI_WEB_PATH = '/wiki/docs';

let opened = 0;

function tabIdFor({ kind, params }: NewTab): string {
  const { title, oneFor = '' } = aboutKind(kind);
  if (title) return kind;
  const { [oneFor]: id, source } = recordOf(params);
  return id ? `${kind}-${source === 'v4' ? 'v4-' : ''}${String(id)}` : `${kind}-${Date.now()}-${++opened}`;
}

export function completeTab(tab: NewTab): Tab {
  return { ...tab, id: tab.id ?? tabIdFor(tab), title: aboutKind(tab.kind).title ?? (tab as Tab).title };
}
