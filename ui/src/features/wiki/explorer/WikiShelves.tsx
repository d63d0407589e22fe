import { Star } from 'lucide-react';
import type { WikiNode } from '../../../api/wiki-records.js';
import { InlineError } from '../../../kit/inline-error.js';
import { ListHeading } from '../../../kit/list.js';
import { Skeleton } from '../../../kit/skeleton.js';
import type { WikiTreeState } from './use-wiki-tree.js';
import { isSilent, wikiSourceLabel, type WikiOverview } from './wiki-overview.js';
import { WikiTree } from './WikiTree.js';

interface WikiShelvesProps {
  overview: WikiOverview | undefined;
  tree: WikiTreeState;
  onOpen: (node: WikiNode) => void;
}

/** The user's favourites, and under them the books of each server. */
export function WikiShelves({ overview, ...treeProps }: WikiShelvesProps) {
  if (!overview)
    return (
      <div aria-busy className="flex flex-col gap-4 px-2 pt-4">
        <Skeleton className="h-3 w-2/3" />
        <Skeleton className="h-3 w-1/2" />
      </div>
    );
  const { favourites, shelves } = overview;
  return (
    <>
      {favourites.length > 0 && (
        <section aria-label="Favourites" className="mt-2">
          <ListHeading icon={<Star />} className="-mx-1">
            Favourites
          </ListHeading>
          <WikiTree nodes={favourites} {...treeProps} />
        </section>
      )}
      {shelves.map(shelf => {
        const { source, value: books = [], error } = shelf;
        const title = shelves.length > 1 ? wikiSourceLabel(source) : 'Books';
        return (
          <section key={source} aria-label={title} className="mt-2">
            <ListHeading className="-mx-1">{title}</ListHeading>
            {error && <InlineError message={error} />}
            {isSilent(shelf) && <Skeleton className="mx-2 my-1 h-3 w-1/2" />}
            {shelf.value?.length === 0 && <p className="px-2 text-muted-foreground">No books yet.</p>}
            <WikiTree nodes={books} {...treeProps} />
          </section>
        );
      })}
    </>
  );
}
