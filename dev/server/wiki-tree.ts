import { seesBook } from './access.js';
import { Refusal } from './core/refusal.js';
import type { Call } from './core/route.js';
import { bookKey, folderKey, pageKey } from './data/wiki.js';
import type { Id, WikiNode } from './records.js';

interface Entry {
  key: string;
  type: WikiNode['type'];
  id: Id;
  title: string;
  icon: string;
  /** The key of the entry that contains it; null for a book. */
  parent: string | null;
}

/** The books, folders and pages that one person sees. */
export class WikiTree {
  readonly #entries = new Map<string, Entry>();
  readonly #favourites: string[];

  constructor(who: Pick<Call, 'person' | 'world'>) {
    const { spaces, folders, pages, favourites } = who.world.wiki;
    const seen = new Set<Id>();
    for (const space of spaces) {
      if (!seesBook(who, space)) continue;
      seen.add(space.id);
      this.#add({ key: bookKey(space.id), type: 'book', id: space.id, title: space.name, icon: '', parent: null });
    }
    for (const { id, space_id, title, parent } of folders) {
      if (seen.has(space_id)) this.#add({ key: folderKey(id), type: 'folder', id, title, icon: '', parent });
    }
    for (const { id, space_id, title, icon, parent } of pages) {
      if (seen.has(space_id)) this.#add({ key: pageKey(id), type: 'page', id, title, icon, parent });
    }
    this.#favourites = favourites.get(who.person.id) ?? [];
  }

  get(key: string | null): Entry | undefined {
    return key === null ? undefined : this.#entries.get(key);
  }

  need(key: string): Entry {
    const entry = this.#entries.get(key);
    if (!entry) throw new Refusal(404, 'This is not in the wiki.');
    return entry;
  }

  all(): Entry[] {
    return [...this.#entries.values()];
  }

  /** The direct children of an entry, or the books. */
  in(key: string | null): Entry[] {
    return this.all().filter(entry => entry.parent === key);
  }

  /** The entries that contain this one, from the book down. */
  above({ parent }: Entry): Entry[] {
    const next = this.get(parent);
    return next ? [...this.above(next), next] : [];
  }

  nodes(entries: Entry[]): WikiNode[] {
    return entries.map(({ parent: _parent, ...entry }) => {
      const count = this.in(entry.key).length;
      return {
        ...entry,
        has_children: count > 0,
        child_count: count,
        flags: { favourite: this.#favourites.includes(entry.key) },
      };
    });
  }

  /** The entries of these keys that still exist. */
  named(keys: string[]): WikiNode[] {
    return this.nodes(keys.flatMap(key => this.get(key) ?? []));
  }

  #add(entry: Entry): void {
    this.#entries.set(entry.key, entry);
  }
}
