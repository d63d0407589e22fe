import { SearchX } from 'lucide-react';
import type { WikiHit, WikiNode } from '../../../api/wiki-records.js';
import { Badge } from '../../../kit/badge.js';
import { EmptyState } from '../../../kit/empty-state.js';
import { InlineError } from '../../../kit/inline-error.js';
import { List, ListRow } from '../../../kit/list.js';
import { RowsPlaceholder } from '../../../kit/placeholders.js';
import { LoadFailure } from '../../../kit/view-state.js';
import { ViewHeader } from '../../../kit/view.js';
import { NodeIcon } from '../NodeIcon.js';
import { nodeKey } from './use-wiki-tree.js';
import { isSilent, problemOf, wikiSourceLabel, type ServerAnswer } from './wiki-overview.js';

interface WikiResultsProps {
  text: string;
  /** One for each connected server. */
  answers: readonly ServerAnswer<readonly WikiHit[]>[];
  onOpen: (node: WikiNode) => void;
}

export function WikiResults({ text, answers, onOpen }: WikiResultsProps) {
  const hits = answers.flatMap(({ value = [] }) => value);
  const problem = problemOf(answers);
  const isWaiting = answers.some(isSilent);
  return (
    <>
      <ViewHeader title={`Results for “${text}”`} />
      {hits.length > 0 && problem && <InlineError strip message={problem} />}
      {hits.length === 0 && problem && <LoadFailure message={problem} />}
      {hits.length === 0 && !problem && isWaiting && <RowsPlaceholder />}
      {hits.length === 0 && !problem && !isWaiting && (
        <EmptyState className="flex-1" icon={<SearchX />} title="No pages match." />
      )}
      {hits.length > 0 && (
        <List className="min-h-0 flex-1 overflow-y-auto">
          {hits.map(({ node, match }) => (
            <ListRow
              key={nodeKey(node)}
              mark={<NodeIcon node={node} />}
              title={node.title}
              time={
                <span className="flex items-center gap-2">
                  {match === 'title' ? 'Title' : 'Content'}
                  {answers.length > 1 && <Badge>{wikiSourceLabel(node.source)}</Badge>}
                </span>
              }
              onOpen={() => onOpen(node)}
            />
          ))}
        </List>
      )}
    </>
  );
}
