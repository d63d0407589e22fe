import { useState } from 'react';
import { BookOpen } from 'lucide-react';
import { searchFor } from '#contract/text.js';
import type { Source } from '../../../api/source.js';
import type { PageHit } from '../../../api/wiki-records.js';
import { linkWikiPage, searchWikiPages } from '../../../api/wiki-tasks.js';
import { Command, CommandEmpty, CommandInput, CommandItem, CommandList } from '../../../kit/command.js';
import { Dialog, DialogContent } from '../../../kit/dialog.js';
import { toast } from '../../../kit/toaster.js';
import { useSaving } from '../../../shared/fields/use-saving.js';
import { useSearch } from '../../../shared/search/use-search.js';

const WIKI_SEARCH_MIN_CHARS = 2;
const WIKI_SEARCH_DELAY_MS = 300;

export interface WikiLinkDialogProps {
  taskId: number;
  source: Source;
  open: boolean;
  onOpenChange: (open: boolean) => void;
  onLinked: () => void;
}

function PageSearch({ taskId, source, onOpenChange, onLinked }: Omit<WikiLinkDialogProps, 'open'>) {
  const [query, setQuery] = useState('');
  const [, save] = useSaving();
  const text = query.trim();
  const search = text.length >= WIKI_SEARCH_MIN_CHARS ? text : '';
  const stillFits = ({ title }: PageHit) => searchFor(text)(title);
  const { hits, emptyText } = useSearch(search, () => searchWikiPages(text, source), WIKI_SEARCH_DELAY_MS, stillFits);
  const note = search && emptyText('No pages match.');
  async function link({ id, title }: PageHit) {
    const isLinked = await save(async () => {
      await linkWikiPage(id, taskId, source);
      toast.success(`Linked "${title}"`);
      onLinked();
    });
    if (isLinked) onOpenChange(false);
  }
  return (
    <Command label="Search the wiki" shouldFilter={false} className="h-64 rounded-md border">
      <CommandInput placeholder="Search the wiki" value={query} onValueChange={setQuery} />
      {note && <CommandEmpty>{note}</CommandEmpty>}
      <CommandList>
        {hits?.map(hit => (
          <CommandItem key={hit.id} value={String(hit.id)} onSelect={() => void link(hit)}>
            <BookOpen />
            <span className="truncate">{hit.title}</span>
          </CommandItem>
        ))}
      </CommandList>
    </Command>
  );
}

export const WikiLinkDialog = ({ open, ...search }: WikiLinkDialogProps) => (
  <Dialog open={open} onOpenChange={search.onOpenChange}>
    <DialogContent
      title="Link a wiki page"
      description="Linked pages show on the task, and agents working on it read them first."
    >
      <PageSearch {...search} />
    </DialogContent>
  </Dialog>
);
