// The Knowledge Explorer: the books of every connected server, their search, and the user's reviews, actions and drafts.
import { useState } from 'react';
import { Globe, House } from 'lucide-react';
import type { Source } from '../../api/source.js';
import type { WikiNode } from '../../api/wiki-records.js';
import { ListDetail, useListDetailFolded } from '../../kit/list-detail.js';
import { List, NavRow } from '../../kit/list.js';
import { RefreshButton } from '../../kit/refresh-button.js';
import { SearchField } from '../../kit/search-field.js';
import { View } from '../../kit/view.js';
import { openWikiPageTab } from '../../shared/tabs/open-wiki-page.js';
import { WIKI_WEB_PATH, WIKI_WEB_TAB_ID } from '../../stores/tabs.js';
import { useWorkbench } from '../../stores/workbench.js';
import { isLeaf, useWikiTree } from './explorer/use-wiki-tree.js';
import { useWikiSearch } from './explorer/use-wiki-search.js';
import { useWikiOverview } from './explorer/wiki-overview.js';
import { WikiContents } from './explorer/WikiContents.js';
import { WikiHome } from './explorer/WikiHome.js';
import { WikiResults } from './explorer/WikiResults.js';
import { WikiShelves } from './explorer/WikiShelves.js';

/**
 * Used both to find out whether the layout is folded and to lay it out. The two have to agree, or
 * the search results would be put in the wrong column.
 */
const LIST_WIDTH = 260;

export interface WikiViewProps {
  /** The key of an entry to reveal. */
  node: string | undefined;
  /**
   * Needed with `node`: both are handed to the tree together to find the entry.
   */
  nodeSource: Source;
  /** Changes with every request to show the node. */
  at: number | undefined;
}

const openWebWiki = () =>
  useWorkbench.getState().openTab({ id: WIKI_WEB_TAB_ID, kind: 'web', title: 'Wiki (web)', params: { path: WIKI_WEB_PATH } });

/**
 * The detail pane has two possible contents: the search results, or else the selected entry with
 * Wiki home as its fallback. Search text takes precedence, so whatever leads to an entry has to
 * empty the field, which `showDetail` does.
 */
function Explorer({ node, nodeSource, at }: WikiViewProps) {
  const overview = useWikiOverview();
  const [search, setSearch] = useState('');
  const [detailOpen, setDetailOpen] = useState(false);
  const folded = useListDetailFolded(LIST_WIDTH);
  // Opening the detail is not enough while there is search text, as the text keeps a single column
  // on the list. The tree gets this function too, so that it can bring an entry into view itself.
  const showDetail = () => {
    setSearch('');
    setDetailOpen(true);
  };
  const tree = useWikiTree({ node, source: nodeSource, at }, showDetail);

  // A search of nothing but spaces counts as no search, while the field keeps what was typed.
  const text = search.trim();
  // Empty until the overview has a value, so the search has no servers to ask before that.
  const sources = overview.value?.shelves.map(({ source }) => source) ?? [];
  const answers = useWikiSearch(text, sources);

  // The reveal is dropped first, because the tree holds `showDetail`, which would empty the field
  // while the user is typing.
  function searchFor(typed: string): void {
    tree.dropReveal();
    setSearch(typed);
  }
  // `undefined` stands for Wiki home.
  function select(entry: WikiNode | undefined): void {
    tree.select(entry);
    showDetail();
  }
  // A leaf opens in a tab of its own, on the server it came from. Any other entry is selected here
  // and shows its contents in the detail pane.
  function open(entry: WikiNode): void {
    if (isLeaf(entry)) openWikiPageTab(entry, entry.source);
    else select(entry);
  }
  // The shelves and the tree's entries are held by separate hooks, so both are told to load again.
  function reload(): void {
    overview.reload();
    tree.refresh();
  }

  // Falsy without search text and also while there are no answers, so the previous content stays
  // until there is something to replace it.
  const results = text && answers && <WikiResults text={text} answers={answers} onOpen={open} />;
  const selection = tree.selected ? (
    <WikiContents
      node={tree.selected}
      entries={tree.childrenOf(tree.selected)}
      error={tree.failureOf(tree.selected)}
      reload={() => select(tree.selected)}
      onOpen={open}
    />
  ) : (
    <WikiHome overview={overview.value} loading={overview.loading} reload={reload} />
  );

  const list = (
    <>
      <div className="flex h-[45px] flex-none items-center gap-1 border-b px-2">
        <SearchField label="Search the wiki" value={search} onChange={searchFor} />
        <RefreshButton size="md" label="Reload" loading={overview.loading} onRefresh={reload} />
      </div>
      {/* In a single column, the results have to be right under the search field. */}
      {(folded && results) || (
        <List className="min-h-0 flex-1 overflow-y-auto p-2">
          <NavRow icon={<House />} current={!tree.selected && !text} onClick={() => select(undefined)}>
            Wiki home
          </NavRow>
          <WikiShelves overview={overview.value} tree={tree} onOpen={open} />
        </List>
      )}
      <div className="flex-none border-t p-2">
        <NavRow icon={<Globe />} onClick={openWebWiki}>
          Open the web wiki
        </NavRow>
      </div>
    </>
  );
  // In a single column, search text brings the list back, as the results are there. `detailOpen`
  // itself keeps its value, so emptying the field shows the detail again. With two columns, the
  // results take the place of the selection instead.
  return (
    <ListDetail
      list={list}
      listLabel="Knowledge Explorer"
      listWidth={LIST_WIDTH}
      detailOpen={detailOpen && !text}
      onBack={() => setDetailOpen(false)}
    >
      {(!folded && results) || selection}
    </ListDetail>
  );
}

/**
 * Explorer is a component of its own so that its hooks run below `View` in the tree.
 */
export const WikiView = (props: WikiViewProps) => (
  <View>
    <Explorer {...props} />
  </View>
);
