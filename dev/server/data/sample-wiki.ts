/*
 * Builds the sample wiki book by book and page by page. For each page the files come first, then
 * the page, its revisions, its links to tasks and finally the actions, comments and reviews on it.
 * The latter go through the same functions as changes to the wiki, run with a clock that is set
 * back. The tasks have to exist before, and the notices are put in order of time at the end.
 */
import { Clock } from '../core/clock.js';
import type { Id } from '../records.js';
import { addAction, addComment, addReview } from '../wiki-changes.js';
import type { World } from '../world.js';
import { DESKTOP_BOOKS } from './sample-pages-desktop.js';
import { V4_BOOKS } from './sample-pages-v4.js';
import type { SampleBook, SamplePage } from './sample-pages.js';
import { bookKey, emptyPage, folderKey, pageKey, type WikiPage } from './wiki.js';

const DAY_MS = 86_400_000;

/** Books with pages that people have written, discussed and reviewed. */
export function addWiki(world: World, clock: Clock): void {
  const { wiki } = world;
  for (const book of world.kind === 'desktop' ? DESKTOP_BOOKS : V4_BOOKS) {
    // The space is stored without its pages, which get records of their own.
    const { pages, ...space } = book;
    wiki.spaces.put(space);
    for (const sample of pages) addPage(world, clock, book, sample);
  }
  // The notices were added page by page, but a later one must have a higher number. Old ones are marked as read.
  const told = [...wiki.notices].sort((one, other) => one.created.localeCompare(other.created));
  // The sorted list is a copy, so emptying the table does not touch it.
  wiki.notices.removeWhere(() => true);
  for (const notice of told) wiki.notices.add({ ...notice, is_read: notice.created < clock.iso(-2) });
  wiki.favourites.set(7, [pageKey(1), ...(world.kind === 'desktop' ? [pageKey(15), pageKey(33)] : [])]);
  wiki.visits.set(7, [pageKey(10), pageKey(1), pageKey(11)]);
}

function addPage(world: World, clock: Clock, book: SampleBook, sample: SamplePage): void {
  const { wiki } = world;
  const { id, title, author, text } = sample;
  // Files are stored before the page because its text needs the id of the first one, which takes
  // the place of FILE.
  const files = (sample.files ?? []).map(({ name, type, bytes }) =>
    wiki.files.add({ document_id: id, file_name: name, user_id: author, content: { type, bytes: bytes() } }),
  );
  const page: WikiPage = {
    ...emptyPage(author, clock.iso(-sample.age)),
    id,
    space_id: book.id,
    parent: placeOf(world, book, sample),
    title,
    icon: sample.icon ?? '',
    content: text.replace('file/FILE', `file/${files[0]?.id}`),
    content_mode: sample.web ? 'html' : 'doc',
    pub_state: sample.state ?? 'published',
    frontmatter: Object.entries(sample.properties ?? {}).map(([key, value]) => ({ key, value })),
  };
  wiki.pages.put(page);
  // The present text is the last revision. With two earlier versions it becomes number 3, with
  // none number 1. Numbers follow the list, so earlier versions must be listed oldest first.
  for (const [at, version] of [...(sample.earlier ?? []), { age: sample.age, note: '', text: page.content }].entries()) {
    const created = clock.iso(-version.age);
    const { note, text: content } = version;
    wiki.revisions.add({ document_id: id, revision_no: at + 1, title, content, user_id: author, note, created });
  }
  for (const name of sample.tasks ?? []) {
    const task = world.tasks.find(item => item.title === name);
    // A wrong title stops the start at once, rather than leaving a page without its link.
    if (!task) throw new Error(`${title} names a task that is not there: ${name}`);
    wiki.links.add({ document_id: id, target_type: 'task', target_id: task.id });
  }
  addTeamwork(world, clock, page, sample);
}

/** Creates the folder for the first page in it. */
function placeOf({ wiki }: World, { id: space_id }: SampleBook, { in: place }: SamplePage): string {
  // A page without a place lies directly in its book, a number means a parent page, and a text is
  // the title of a folder.
  if (place === undefined) return bookKey(space_id);
  if (typeof place === 'number') return pageKey(place);
  // Folders are matched by title within one book, so pages that name the same title share a
  // folder, while another book gets its own.
  const folder =
    wiki.folders.find(item => item.space_id === space_id && item.title === place) ??
    wiki.folders.add({ space_id, parent: bookKey(space_id), title: place });
  return folderKey(folder.id);
}

function addTeamwork(world: World, clock: Clock, page: WikiPage, { comments, actions, review, author, age }: SamplePage): void {
  /** Acts as this person at an earlier time. */
  const then = (who: Id, days: number) => {
    // The clock is moved as a whole, so whatever is derived from it lies the same number of days
    // back.
    return { world, person: world.people.need(who), clock: new Clock(() => clock.now() - days * DAY_MS) };
  };
  for (const { text, who = null, due, done = false } of actions ?? []) {
    const due_date = due === undefined ? null : clock.day(due);
    // The action is created open and then marked on the returned record. It is dated to the page's
    // own age and done in the name of its author.
    addAction(then(author, age), page, { text, assignee_id: who, due_date }).is_done = done;
  }
  // "age" is that of the comment here and hides the age of the page.
  for (const { who, age, text, about = '', resolved = false, likes = [] } of comments ?? []) {
    const comment = addComment(then(who, age), page, text);
    Object.assign(comment, { anchor_text: about, is_resolved: resolved });
    comment.reactions = likes.map(user_id => ({ emoji: '👍', user_id }));
  }
  // What is left in "step" is handed on as it is. Only the reviewer changes its name.
  for (const { age, who, reviewer, ...step } of review ?? []) {
    addReview(then(who, age), page, { ...step, reviewer_id: reviewer });
  }
}
