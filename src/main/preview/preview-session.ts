// What sets the dev-server preview apart from the server's pages. Agents drive it, so it must not become a general browser.
import { PREVIEW_PARTITION, isLocalPreviewUrl } from '../../contract/browser.js';
import type { View, ViewGuard, ViewSetup } from '../../platform/platform.js';

type OpenExternal = (url: string) => unknown;

export const isPreviewContents = (view: View): boolean => view.cookieStore.partition === PREVIEW_PARTITION;

/** Whatever leads elsewhere opens in the system browser. The guard has no `permission`, so the page gets none. */
const guardPreviewWebview = (openExternalSafely: OpenExternal): ViewGuard => ({
  navigate(url, _, view) {
    const local = isLocalPreviewUrl(url);
    if (!local && view.mayOpen()) openExternalSafely(url);
    return local;
  },
  open(url) {
    openExternalSafely(url);
    return null;
  },
});

/** How a preview that starts at this address is set up; null refuses it. */
export const previewSession = (url: string, openExternalSafely: OpenExternal): ViewSetup | null =>
  isLocalPreviewUrl(url) ? { partition: PREVIEW_PARTITION, guard: guardPreviewWebview(openExternalSafely) } : null;
