import type { Clock } from '../core/clock.js';
import { Table } from '../core/table.js';
import type { Day, Html, Id, Iso, ReviewEvent, Space, WikiDoc } from '../records.js';
import type { Kind } from './kind.js';
import { picture } from './tasks.js';

export interface WikiFolder {
  id: Id;
  space_id: Id;
  /** The key of the book or folder that it lies in. */
  parent: string;
  title: string;
}

export interface WikiPage extends Pick<WikiDoc, 'content_mode' | 'pub_state' | 'frontmatter'> {
  id: Id;
  space_id: Id;
  /** The key of the book, folder or page that it lies under. */
  parent: string;
  title: string;
  icon: string;
  content: Html;
  author_id: Id;
  editor_id: Id;
  /** Different after each change: a save that is based on an older one is refused. */
  modified: Iso;
}

export const bookKey = (id: Id) => `book:${id}`;
export const folderKey = (id: Id) => `folder:${id}`;
export const pageKey = (id: Id) => `page:${id}`;

/** The fields of a new page, except its place and its title. */
export const emptyPage = (author_id: Id, modified: Iso) => ({
  icon: '',
  content: '',
  content_mode: 'doc' as const,
  pub_state: 'draft' as const,
  author_id,
  editor_id: author_id,
  modified,
  frontmatter: [],
});

export interface WikiRevision {
  id: Id;
  document_id: Id;
  revision_no: number;
  title: string;
  content: Html;
  user_id: Id;
  note: string;
  created: Iso;
}

export interface PageLink {
  id: Id;
  document_id: Id;
  target_type: 'task' | 'project';
  target_id: Id;
}

export interface PageComment {
  id: Id;
  document_id: Id;
  user_id: Id;
  created: Iso;
  is_resolved: boolean;
  /** The words of the page that it is about. */
  anchor_text: string;
  body: Html;
  reactions: { emoji: string; user_id: Id }[];
}

export interface PageAction {
  id: Id;
  document_id: Id;
  text: string;
  assignee_id: Id | null;
  due_date: Day | null;
  is_done: boolean;
}

/** A step of a review. The last one is the state of the page's review. */
export interface ReviewStep {
  id: Id;
  document_id: Id;
  user_id: Id;
  action: ReviewEvent['action'];
  reviewer_id: Id;
  note: string;
  created: Iso;
}

/** What is watched: one page, a page with all below it, or a whole book. */
export interface Watch {
  id: Id;
  user_id: Id;
  scope: 'page' | 'subtree' | 'space';
  key: string;
}

export interface PageFile {
  id: Id;
  document_id: Id;
  file_name: string;
  user_id: Id;
  /** The file itself, or where the company keeps it outside the wiki. */
  content: { type: string; bytes: Buffer } | { url: string; size: number };
}

export interface WikiNotice {
  id: Id;
  user_id: Id;
  type: string;
  summary: string;
  actor_id: Id;
  document_id: Id;
  is_read: boolean;
  created: Iso;
}

const WORDS = {
  desktop: {
    book: ['Alpha', 'Shared docs for Alpha: specs, screens, decisions and how-tos.'],
    title: 'How signing in works',
    file: 'login-form.png',
    content: `<p>One form for everybody, whether the account came from an invitation or from a work account.</p>
<h2>Steps</h2>
<ol><li>The form sends e-mail address and password.</li><li>The server ends all older sessions of a changed password.</li>
<li>A new session lasts 30 days.</li></ol>
<pre data-lang="typescript"><code>if (session.started &lt; account.passwordChanged) endSession(session);</code></pre>
<p><img src="/wiki/docs/attachments/file/1" alt="The login form with its message"></p>`,
  },
  v4: {
    book: ['Vega', 'Shared docs for Vega: routes, scans and the driver app.'],
    title: 'How the map finds a van',
    file: 'tracking-page.png',
    content: `<p>The map has no signal of its own. It goes by the last scan of a parcel.</p>
<h2>Rules</h2>
<ul><li>The time of the scan counts, not the time at which it arrives.</li><li>A scan older than a day is not shown.</li></ul>
<pre data-lang="sql"><code>SELECT place FROM scans WHERE parcel = ? ORDER BY scanned_at DESC LIMIT 1</code></pre>
<p><img src="/wiki/docs/attachments/file/1" alt="The tracking page"></p>`,
  },
};

/** A book of project 11 with the wiki page of task 4. */
export function startWiki(kind: Kind, clock: Clock) {
  const { book, title, file, content } = WORDS[kind];
  const [author, modified] = [8, clock.iso(-1.5)];
  const page = { space_id: 1, parent: bookKey(1), title, content };
  const revision = { document_id: 1, revision_no: 1, title, content, user_id: author, note: '', created: modified };
  const attached = { file_name: file, user_id: author, content: { type: 'image/png', bytes: picture() } };
  return {
    spaces: new Table<Space>('Wiki space', [{ id: 1, name: book[0] ?? '', description: book[1] ?? '', project_id: 11 }]),
    folders: new Table<WikiFolder>('Folder'),
    pages: new Table<WikiPage>('Page', [{ ...emptyPage(author, modified), ...page, id: 1, pub_state: 'published' }]),
    revisions: new Table<WikiRevision>('Version', [{ id: 1, ...revision }]),
    links: new Table<PageLink>('Link', [{ id: 1, document_id: 1, target_type: 'task', target_id: 4 }]),
    comments: new Table<PageComment>('Comment'),
    actions: new Table<PageAction>('Action item'),
    reviews: new Table<ReviewStep>('Review'),
    watches: new Table<Watch>('Watch'),
    files: new Table<PageFile>('File', [{ id: 1, document_id: 1, ...attached }]),
    notices: new Table<WikiNotice>('Notification'),
    /** Keys of the explorer by person, the latest first. */
    favourites: new Map<Id, string[]>(),
    visits: new Map<Id, string[]>(),
  };
}
