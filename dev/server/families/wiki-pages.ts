/*
 * Serves wiki pages with their text, links, files and versions, and takes changes to them. Apart
 * from the main read, which tells missing from forbidden itself, reads go through pageFor, and
 * changes to an existing page go through editablePage. A file or a version is looked up first and
 * then admitted by way of its page. Edits of title and text all end in changePage, whether they
 * come from a save, an addition or the restoring of a version.
 */
import { editablePage, editsPages, pageFor, projectFor, seesBook, seesPage, seesProject, taskFor } from '../access.js';
import { Refusal } from '../core/refusal.js';
import { Reply } from '../core/reply.js';
import { get, post, type Call, type Family } from '../core/route.js';
import { fullName } from '../data/people.js';
import { bookKey, emptyPage, pageKey, type PageFile, type PageLink, type WikiPage } from '../data/wiki.js';
import type { Attachment, Id, Revision, WikiDoc, WikiLink } from '../records.js';
import { taskRow } from '../task-rows.js';
import { changePage, lastReview } from '../wiki-changes.js';
import { excerptOf, leadsTo, plainText } from '../wiki-text.js';

/** For one save, or one addition. */
const MAX_TEXT = 200_000;

/** The pages themselves: their text, versions, links and files. */
export const wikiPages: Family = {
  answers: 'flat',
  routes: [
    get('/wiki/docs/api/doc/#id', read),
    post('/wiki/docs/api/doc-create', create),
    post('/wiki/docs/api/doc-save/#id', save),
    get('/wiki/docs/api/page-content/#id', call => {
      const { title, icon, content } = pageFor(call, call.ids.id);
      return { title, icon, content };
    }),
    get('/wiki/docs/api/excerpt/#id', call => {
      const content = excerptOf(pageFor(call, call.ids.id).content, call.query.line('name'));
      // Compared with undefined, so an excerpt that exists but is empty is still returned.
      if (content === undefined) throw new Refusal(404, 'The page has no excerpt of this name.');
      return { content };
    }),

    post('/wiki/docs/api/link-task', call => link(call, 'task', call.body.id('task_id'))),
    post('/wiki/docs/api/link', call => link(call, targetType(call), call.body.id('target_id'))),
    post('/wiki/docs/api/unlink', unlink),
    get('/wiki/docs/api/backlinks/#id', backlinks),
    get('/wiki/docs/api/attachments/#id', call => {
      const page = pageFor(call, call.ids.id);
      const files = call.world.wiki.files.where(file => file.document_id === page.id);
      return { attachments: files.map(file => fileRow(call, file)) };
    }),
    get('/wiki/docs/attachments/file/#id', download),

    get('/wiki/docs/api/revisions/#id', revisions),
    get('/wiki/docs/api/revision-content/#id', call => {
      const { title, content } = revisionFor(call);
      return { revision: { title, content } };
    }),
    post('/wiki/docs/api/revision-restore/#id', call => {
      // Restoring needs access to the version's page and the right to edit it. The old title and
      // text are handed over as a new change, with a note such as 'Restored version 3'.
      const { document_id, title, content, revision_no } = revisionFor(call);
      changePage(call, editablePage(call, document_id), { title, content }, `Restored version ${revision_no}`);
    }),
  ],
};

/** Only the newer server can add to a page in one step. */
export const wikiAppend: Family = {
  answers: 'flat',
  on: 'desktop',
  routes: [
    post('/wiki/docs/api/doc-append/#id', call => {
      const page = editablePage(call, call.ids.id);
      const addition = call.body.line('content', MAX_TEXT);
      // An empty page takes the addition as it is, since the joining newline would leave a blank
      // first line.
      changePage(call, page, { content: page.content ? `${page.content}\n${addition}` : addition });
    }),
  ],
};

type PageCall = Call & { ids: { id: Id } };

function read(call: PageCall): { doc: WikiDoc; links: WikiLink[] } {
  // Looked up with get rather than pageFor, so that a missing page and a hidden one get different
  // answers.
  const page = call.world.wiki.pages.get(call.ids.id);
  // The app has its own sentences for these codes.
  if (!page) throw new Refusal(404, 'not_found');
  if (!seesPage(call, page)) throw new Refusal(403, 'forbidden');
  const links = call.world.wiki.links.where(item => item.document_id === page.id);
  return { doc: docRow(call, page), links: links.flatMap(item => linkRow(call, item)) };
}

/**
 * Turns the action of the last review into the state of the page; docRow gives an empty state to a
 * page without a review.
 */
const STATES = { submit: 'in_review', approve: 'approved', request_changes: 'changes_requested' } as const;

function docRow(call: Call, page: WikiPage): WikiDoc {
  const { world, person } = call;
  const { id, title, icon, space_id, content, content_mode, pub_state, modified, frontmatter } = page;
  const review = lastReview(world, page);
  return {
    id,
    title,
    icon,
    space_id,
    content,
    content_mode,
    pub_state,
    modified,
    frontmatter,
    content_text: plainText(content),
    review_state: review ? STATES[review.action] : '',
    review: {
      reviewer: review ? fullName(world.people.need(review.reviewer_id)) : '',
      is_reviewer: review?.reviewer_id === person.id,
      note: review?.note ?? '',
    },
    caps: { edit: editsPages(call), comment: true },
    editor: fullName(world.people.need(page.editor_id)),
    author: fullName(world.people.need(page.author_id)),
  };
}

/** Empty for work that no longer exists, or that this person may not see. */
function linkRow(call: Call, { target_type, target_id }: PageLink): WikiLink | [] {
  const { world, request } = call;
  const task = target_type === 'task' ? world.tasks.get(target_id) : undefined;
  // Without a task this looks up target_id as a project. For a link to a deleted task that may hit
  // an unrelated project with the same number, which is why the next test checks the task as well.
  const project = world.projects.get(task ? task.project_id : target_id);
  if ((target_type === 'task' && !task) || !project || !seesProject(call, project)) return [];
  // Built from the Host header, so the links lead back to the address that the request was sent
  // to.
  const site = `http://${request.headers.host}`;
  if (!task) {
    const closed = project.status === 4;
    const { name } = project;
    return {
      target_type,
      target_id,
      case_no: null,
      title: name,
      url: `${site}/dashboard`,
      closed,
      type_name: 'Project',
      status: '',
    };
  }
  const { case_no, title, legend, type_name, status_name } = taskRow(world, task);
  const url = `${site}/view/task/${task.uniq_id}`;
  return { target_type, target_id, case_no, title, url, closed: legend === 3, type_name, status: status_name };
}

function create(call: Call) {
  const { body, world, person, clock } = call;
  const space = world.wiki.spaces.need(body.id('space_id'));
  if (!seesBook(call, space) || !editsPages(call)) throw new Refusal(403, 'You do not have permission to add pages here.');
  const above = body.optionalId('parent_id');
  if (above && pageFor(call, above).space_id !== space.id) throw new Refusal(400, 'The page above must be in the same space.');
  // The defaults of emptyPage come first so that the fields below replace them. A page without a
  // page above it hangs on the key of its space.
  const { id } = world.wiki.pages.add({
    ...emptyPage(person.id, clock.iso()),
    space_id: space.id,
    parent: above ? pageKey(above) : bookKey(space.id),
    title: body.line('title', 255),
  });
  return { id, doc: { id } };
}

function save(call: PageCall) {
  const { body, ids } = call;
  const page = editablePage(call, ids.id);
  // Spreading false adds nothing, so change holds just the fields that were sent, and an unsent
  // title or text is not overwritten.
  const change = {
    ...(body.has('title') && { title: body.line('title', 255) }),
    ...(body.has('content') && { content: body.text('content', MAX_TEXT) }),
  };
  // The caller sends the modified value it started from; if the page has another one by now, the
  // save is refused before anything is written. Without base_modified this check is skipped.
  if (body.has('base_modified') && body.text('base_modified') !== page.modified) throw new Refusal(409, 'conflict');
  if (Object.keys(change).length > 0) changePage(call, page, change);
}

const targetType = ({ body }: Call) => body.one('target_type', ['task', 'project']);

/**
 * Compares the three fields that make a link unique and ignores id, as a wanted link has none yet.
 * Adding and removing share this test, so both mean the same link.
 */
const isLink = (one: Omit<PageLink, 'id'>) => (other: PageLink) =>
  other.document_id === one.document_id && other.target_type === one.target_type && other.target_id === one.target_id;

function link(call: Call, target_type: PageLink['target_type'], target_id: Id) {
  const { body, world } = call;
  const page = editablePage(call, body.id('document_id'));
  // The results are dropped: these calls are there to refuse a target that this person may not
  // use.
  if (target_type === 'task') taskFor(call, target_id);
  else projectFor(call, target_id);
  const wanted = { document_id: page.id, target_type, target_id };
  // Linking the same target twice succeeds and stores one link.
  if (!world.wiki.links.find(isLink(wanted))) world.wiki.links.add(wanted);
}

/**
 * Unlike link, this does not look up the target, so a link to a task that is gone can still be
 * removed.
 */
function unlink(call: Call) {
  const { body, world } = call;
  const page = editablePage(call, body.id('document_id'));
  const wanted = { document_id: page.id, target_type: targetType(call), target_id: body.id('target_id') };
  world.wiki.links.removeWhere(isLink(wanted));
}

function backlinks(call: PageCall) {
  const { spaces, pages } = call.world.wiki;
  const { id } = pageFor(call, call.ids.id);
  // Found by going through the content of the pages on each call, so there is no index to keep up
  // to date. Links from a page to itself do not count.
  const found = pages.where(page => page.id !== id && seesPage(call, page) && leadsTo(page.content, id));
  return {
    backlinks: found.map(page => ({ id: page.id, title: page.title, icon: page.icon, space: spaces.need(page.space_id).name })),
  };
}

function fileRow({ world }: Call, { id, file_name, user_id, content }: PageFile): Attachment {
  const author = fullName(world.people.need(user_id));
  // A file either points to a url elsewhere or holds its bytes here, and the url field tells
  // which. The size is read from the record or counted from the bytes.
  if ('url' in content) return { id, file_name, file_size: content.size, author, source: 'dms', url: content.url };
  const url = `/wiki/docs/attachments/file/${id}`;
  return { id, file_name, file_size: content.bytes.length, author, source: 'wiki', url };
}

function download(call: PageCall) {
  const { document_id, content } = call.world.wiki.files.need(call.ids.id);
  // The page of the file decides who may have it, so this must come before the bytes are sent.
  pageFor(call, document_id);
  if ('url' in content) throw new Refusal(404, 'This file is kept outside the wiki.');
  return new Reply(200, { 'content-type': content.type }, content.bytes);
}

function revisions(call: PageCall): { revisions: Revision[] } {
  const { world } = call;
  const page = pageFor(call, call.ids.id);
  // Reversed so that the version stored last comes first.
  const found = world.wiki.revisions.where(revision => revision.document_id === page.id).toReversed();
  return {
    revisions: found.map(({ id, revision_no, title, user_id, note, created }) => {
      return { id, revision_no, title, author: fullName(world.people.need(user_id)), note, created };
    }),
  };
}

function revisionFor(call: PageCall) {
  const revision = call.world.wiki.revisions.need(call.ids.id);
  pageFor(call, revision.document_id);
  return revision;
}
