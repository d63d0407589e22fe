/*
 * Shows one page of the server in an embedded view, under a toolbar with history buttons, the
 * current address and a button to open it in the browser. WebTab resolves the path against the
 * server's origin and renders the page only if the result still has that origin. ServerPage then
 * records the navigations that the embedded view reports, so the toolbar follows the user from
 * link to link.
 */
import { useState } from 'react';
import { toast } from '../../kit/toaster.js';
import { LoadFailure } from '../../kit/view-state.js';
import { Toolbar, View } from '../../kit/view.js';
import { EmbeddedPageView, HistoryButtons, OpenInBrowserButton, useEmbeddedPage } from '../../shared/tabs/embedded-page.js';

function ServerPage({ url }: { url: string }) {
  const [reached, setReached] = useState({ from: url, url });
  // A reached address counts only for the `url` it was reached from. When the tab gets another
  // `url`, the stored pair no longer matches and the new address is shown in the same render, with
  // no effect to reset the state.
  const shown = reached.from === url ? reached.url : url;
  const page = useEmbeddedPage({
    notReady: 'The page is not ready yet.',
    onNavigated: address => setReached({ from: url, url: address }),
    onFailed: ({ name }) => toast.error(`Could not load the page: ${name}`, { id: url }),
  });
  return (
    <>
      <Toolbar aria-label="Page" className="h-[45px] flex-nowrap! px-2!">
        <HistoryButtons page={page} />
        <p title={shown} className="min-w-0 flex-1 truncate text-muted-foreground select-text">
          {shown}
        </p>
        <OpenInBrowserButton url={shown} />
      </Toolbar>
      <EmbeddedPageView page={page} src={url} partition="persist:quorvel" className="flex-1" />
    </>
  );
}

export interface WebTabProps {
  serverOrigin: string;
  path: string;
}

/** A page of the desktop server, signed in. A path such as "//other.host/" is refused, as it leads to another site. */
export function WebTab({ serverOrigin, path }: WebTabProps) {
  // The result is null when the two cannot be parsed together, and the optional chaining below
  // then leads to the failure message.
  const url = URL.parse(path, serverOrigin);
  return (
    <View>
      {url?.origin === serverOrigin ? <ServerPage url={url.href} /> : <LoadFailure message="This page is not on your server." />}
    </View>
  );
}
