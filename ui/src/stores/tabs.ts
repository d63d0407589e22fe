const SINGLETON_KINDS = [
  'home',
  'inbox',
  'automations',
  'repos',
  'mywork',
  'todos',
  'tasks',
  'board',
  'agents',
  'threads',
  'settings',
  'wiki',
] as const;

export type TabKind = (typeof SINGLETON_KINDS)[number] | 'task' | 'wiki-page' | 'terminal' | 'web' | 'preview';

/** Texts, numbers and plain records; a flag is the number 1. The screen of the kind says which. */
export type TabParams = Record<string, unknown>;

export interface Tab {
  id: string;
  kind: TabKind;
  title: string;
  params?: TabParams | undefined;
}

export const HOME_TAB_ID = 'home';
export const HOME_TAB: Tab = { id: HOME_TAB_ID, kind: 'home', title: 'Home' };

/** The server's own wiki pages: with a fixed id they open in one tab. */
export const WIKI_WEB_TAB_ID = 'web-wiki';
export const WIKI_WEB_PATH = '/wiki/docs';

let opened = 0;

/** The same task or wiki page has the same id, so that opening it again shows the tab that is there. */
export function tabIdFor({ kind, params }: Pick<Tab, 'kind' | 'params'>): string {
  if ((SINGLETON_KINDS as readonly string[]).includes(kind)) return kind;
  const number = kind === 'task' ? params?.['taskId'] : kind === 'wiki-page' ? params?.['docId'] : undefined;
  if (number) return `${kind}-${params?.['source'] === 'v4' ? 'v4-' : ''}${String(number)}`;
  return `${kind}-${Date.now()}-${++opened}`;
}
