import { SearchX } from 'lucide-react';
import type { WikiHit, WikiNode } from '../../../api/wiki-records.js';
import { Badge } from '../../../kit/badge.js';
import { EmptyState } from '../../../kit/empty-state.js';
import { List, ListRow } from '../../../kit/list.js';
import { ViewHeader } from '../../../kit/view.js';
import { NodeIcon } from '../NodeIcon.js';
import { nodeKey } from './use-wiki-tree.js';
import { wikiSourceLabel } from './wiki-overview.js';

interface WikiResultsProps {
  text: string;
  hits: readonly WikiHit[];
  severalSources: boolean;
  onOpen: (node: WikiNode) => void;
}

export const WikiResults = ({ text, hits, severalSources, onOpen }: WikiResultsProps) => (
  <>
    <ViewHeader title={`Results for “${text}”`} />
    {hits.length === 0 ? (
      <EmptyState className="flex-1" icon={<SearchX />} title="No pages match." />
    ) : (
      <List className="min-h-0 flex-1 overflow-y-auto">
        {hits.map(({ node, match }) => (
          <ListRow
            key={nodeKey(node)}
            mark={<NodeIcon node={node} />}
            title={node.title}
            time={
              <span className="flex items-center gap-2">
                {match === 'title' ? 'Title' : 'Content'}
                {severalSources && <Badge>{wikiSourceLabel(node.source)}</Badge>}
              </span>
            }
            onOpen={() => onOpen(node)}
          />
        ))}
      </List>
    )}
  </>
);
