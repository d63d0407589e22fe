// The wiki's records, and how each is read from an answer. Missing values are filled in, and flags may be sent as 0 or 1.
import { numberOf, textOf } from '#contract/values.js';
import { anyText, flagOf, integer, list, record } from './readers.js';
import type { Source } from './source.js';

/** An entry with its server, for lists that contain entries of both. */
export type Tagged<T> = T & { source: Source };

export const readNode = record({
  /** For a page, this is "page:<id>". */
  key: textOf,
  /** "book", "folder", "page", or a type that this version does not know. */
  type: textOf,
  id: integer,
  title: textOf,
  /** An emoji, or empty. */
  icon: textOf,
  has_children: flagOf,
  child_count: integer,
  flags: record({ favourite: flagOf }),
});
export type WikiNode = Tagged<ReturnType<typeof readNode>>;

export interface WikiHit {
  node: WikiNode;
  /** "title", or another value if the text was found in the content. */
  match: string;
}

export const readDraft = record({ id: integer, title: textOf, icon: textOf, modified: textOf });
export const readPageInSpace = record({ id: integer, title: textOf, icon: textOf, space: textOf });
export const readOwnAction = record({ id: integer, text: textOf, document_id: integer, doc_title: textOf });
export type WikiBacklink = ReturnType<typeof readPageInSpace>;

export interface WikiMyWork {
  drafts: Tagged<ReturnType<typeof readDraft>>[];
  /** Pages that the user has been asked to review. */
  reviews: Tagged<ReturnType<typeof readPageInSpace>>[];
  actions: Tagged<ReturnType<typeof readOwnAction>>[];
}

export const readPage = record({
  id: integer,
  title: textOf,
  icon: textOf,
  /** HTML as its author wrote it. It has to be sanitized before it is shown. */
  content: textOf,
  /** "html" marks a published web page. */
  content_mode: textOf,
  pub_state: textOf,
  review_state: textOf,
  review: record({ reviewer: textOf, is_reviewer: flagOf, note: textOf }),
  caps: record({ edit: flagOf, comment: flagOf }),
  /** When the page was last changed. This is sent with a save, so that the save fails if somebody else has changed the page. */
  modified: textOf,
  editor: textOf,
  author: textOf,
  frontmatter: list(record({ key: anyText, value: anyText })),
});
export type WikiPage = ReturnType<typeof readPage>;

export const readLink = record({
  target_type: textOf,
  target_id: integer,
  case_no: numberOf,
  title: textOf,
  url: textOf,
  closed: flagOf,
  type_name: textOf,
  status: textOf,
});
export type WikiLink = ReturnType<typeof readLink>;

export const readPageContent = record({ title: textOf, icon: textOf, content: textOf });

export const readReaction = record({ emoji: textOf, count: integer, mine: flagOf });
export const readComment = record({
  id: integer,
  author: textOf,
  created: textOf,
  is_resolved: flagOf,
  /** The words of the page to which it refers, or empty. */
  anchor_text: textOf,
  /** HTML. */
  body: textOf,
  reactions: list(readReaction),
});
export type WikiComment = ReturnType<typeof readComment>;

export const readRevision = record({
  id: integer,
  revision_no: integer,
  title: textOf,
  author: textOf,
  note: textOf,
  created: textOf,
});
export type WikiRevision = ReturnType<typeof readRevision>;
export const readRevisionContent = record({ title: textOf, content: textOf });

export const readReviewEvent = record({ actor: textOf, action: textOf, reviewer: textOf, note: textOf, created: textOf });
export type WikiReviewEvent = ReturnType<typeof readReviewEvent>;

export const readActionItem = record({
  id: integer,
  document_id: integer,
  doc_title: textOf,
  text: textOf,
  is_done: flagOf,
  /** The assignee's name, or empty. */
  assignee: textOf,
  assignee_id: numberOf,
  /** "YYYY-MM-DD", or empty. */
  due_date: textOf,
});
export type WikiActionItem = ReturnType<typeof readActionItem>;

export const readAttachment = record({
  id: integer,
  file_name: textOf,
  file_size: integer,
  author: textOf,
  /** The place where the file is stored, not the server that lists it. */
  source: textOf,
  url: textOf,
});
export type WikiAttachment = ReturnType<typeof readAttachment>;

export const readWatch = record({ page: flagOf });

export const readPerson = record({ id: integer, name: textOf });
export type WikiPerson = ReturnType<typeof readPerson>;

export const readLinkedPage = record({
  id: integer,
  title: textOf,
  /** The name of the page's space. */
  space: textOf,
  modified: textOf,
  /** The ids of all tasks to which it is linked. */
  target_ids: list(integer),
});
export type LinkedPage = ReturnType<typeof readLinkedPage>;

export const readPageHit = record({ id: integer, title: textOf });
export type PageHit = ReturnType<typeof readPageHit>;

export const readSpace = record({ id: integer, name: textOf, project_id: numberOf });
export type WikiSpace = ReturnType<typeof readSpace>;
