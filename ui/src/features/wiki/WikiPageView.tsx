/*
 * Shows one wiki page with its breadcrumb, its actions and a side panel. The page, its ancestors
 * and the favourite and watch states come from one hook, while this view keeps only which panel is
 * chosen and whether it is shown. The article and the side panel get the same document, source and
 * clock value, and the article can switch the panel through a callback. Editing leads to the web
 * wiki, and a click on an ancestor leads to the explorer tab.
 */
import { useState } from 'react';
import { Bell, BellOff, ExternalLink, PanelRight, Pencil, Star } from 'lucide-react';
import type { Source } from '../../api/source.js';
import type { WikiNode } from '../../api/wiki-records.js';
import { Breadcrumb } from '../../kit/breadcrumb.js';
import { Button } from '../../kit/button.js';
import { IconButton } from '../../kit/icon-button.js';
import { RefreshButton } from '../../kit/refresh-button.js';
import { ViewState } from '../../kit/view-state.js';
import { View, ViewBody, ViewHeader, useNarrowerThan } from '../../kit/view.js';
import { useNow } from '../../shared/format/use-now.js';
import { openWikiInWeb } from '../../shared/tabs/open-wiki-page.js';
import type { TabParams } from '../../stores/tabs.js';
import { useWorkbench } from '../../stores/workbench.js';
import { iconAndTitle } from './icon-and-title.js';
import { useWikiPage } from './page/use-wiki-page.js';
import { ArticlePlaceholder, WikiArticle } from './page/WikiArticle.js';
import { isPanelName, WikiSidePanel, type PanelName } from './page/WikiSidePanel.js';

/** In a narrow pane it is only an icon, so that the header stays one row. */
function OpenInWebButton({ onClick }: { onClick: () => void }) {
  if (useNarrowerThan(600)) return <IconButton label="Open in web" icon={<ExternalLink />} onClick={onClick} />;
  return (
    <Button kind="quiet" icon={<ExternalLink />} onClick={onClick}>
      Open in web
    </Button>
  );
}

export interface WikiPageViewProps {
  tabId: string;
  docId: number;
  source: Source;
}

/** A new `at` makes the explorer reveal the same entry once more. */
const wikiTabParamsFor = ({ key }: WikiNode, source: Source): TabParams<'wiki'> => ({ node: key, source, at: Date.now() });

/**
 * The params go to the store twice: `openTab` gets them for the tab whose id it returns, and
 * `updateTabParams` then writes them to that tab. So the tab ends up with this node and a fresh
 * `at` even if it was open before.
 */
function revealInExplorer(node: WikiNode): void {
  const { openTab, updateTabParams } = useWorkbench.getState();
  const params = wikiTabParamsFor(node, node.source);
  updateTabParams(openTab({ kind: 'wiki', params }), params);
}

/** One page, to read and to comment on. It is edited in the web wiki. */
export function WikiPageView({ tabId, docId, source }: WikiPageViewProps) {
  const { page, ancestors, title, favourite, watching, toggleFavourite, toggleWatch, reload, reloads } = useWikiPage(
    tabId,
    docId,
    source,
  );
  // Kept here and not in the side panel, because the article can also choose a panel, through
  // `openPanel`.
  const [panel, setPanel] = useState<PanelName>('comments');
  // Hiding only sets the `hidden` prop. The side panel stays mounted, so the state inside it is
  // still there when it is shown again.
  const [panelShown, setPanelShown] = useState(true);
  // One value for the article and the side panel, so that both reckon from the same moment.
  const now = useNow(60_000);

  // Call it through an arrow function in click handlers. Passed directly, it could receive the
  // click event as `edit`, which is truthy and would ask for the editor.
  const openWeb = (edit = false) => void openWikiInWeb({ id: docId, title }, source, edit);
  // A name that is not a panel leaves the chosen panel as it is, but the side panel is shown in
  // either case.
  const openPanel = (name: string) => {
    if (isPanelName(name)) setPanel(name);
    setPanelShown(true);
  };

  // `favourite` and `watching` can be undefined, which disables their buttons; comparing with
  // `true` keeps `aria-pressed` a boolean then. The Edit button appears only once the page has a
  // value and its `caps` allow editing.
  const actions = (
    <>
      <IconButton
        label={favourite ? 'Remove from favourites' : 'Add to favourites'}
        icon={<Star className={favourite ? 'fill-current' : undefined} />}
        aria-pressed={favourite === true}
        disabled={favourite === undefined}
        onClick={toggleFavourite}
      />
      <IconButton
        label={watching ? 'Stop watching' : 'Watch this page'}
        icon={watching ? <Bell /> : <BellOff />}
        aria-pressed={watching === true}
        disabled={watching === undefined}
        onClick={toggleWatch}
      />
      <RefreshButton size="md" label="Reload" name="Reload page" loading={page.loading} onRefresh={reload} />
      {page.value?.doc.caps.edit && (
        <Button kind="quiet" icon={<Pencil />} title="Edit in the web wiki" onClick={() => openWeb(true)}>
          Edit
        </Button>
      )}
      <OpenInWebButton onClick={() => openWeb()} />
      <IconButton
        label={panelShown ? 'Hide side panel' : 'Show side panel'}
        icon={<PanelRight />}
        aria-pressed={panelShown}
        onClick={() => setPanelShown(!panelShown)}
      />
    </>
  );
  // Each ancestor is revealed with its own `source`, not with the one from the props.
  const trail = ancestors.map(node => ({ key: node.key, label: iconAndTitle(node), onOpen: () => revealInExplorer(node) }));

  // The header is outside `ViewState`, so the title and the actions stay on screen while the page
  // loads or after it has failed. `reload` comes after the spread, so it wins over a field of that
  // name in `page`.
  return (
    <View>
      <ViewHeader actions={actions}>
        <Breadcrumb trail={trail}>{title}</Breadcrumb>
      </ViewHeader>
      <ViewState {...page} reload={reload} placeholder={<ArticlePlaceholder />}>
        {({ doc, links }) => (
          <div className="flex min-h-0 flex-1 @max-[720px]:flex-col">
            <ViewBody width="text" className="min-w-0" viewportProps={{ tabIndex: 0 }}>
              <WikiArticle doc={doc} source={source} now={now} onOpenWeb={() => openWeb()} onOpenPanel={openPanel} />
            </ViewBody>
            <WikiSidePanel
              hidden={!panelShown}
              panel={panel}
              onPanel={setPanel}
              doc={doc}
              links={links}
              source={source}
              now={now}
              reloads={reloads}
              onChanged={reload}
            />
          </div>
        )}
      </ViewState>
    </View>
  );
}
