// Sets up a dev-server preview. Agents control it, so it must not become a general browser.
import { PREVIEW_PARTITION, isLocalPreviewUrl } from '../../contract/browser.js';
import type { View, ViewGuard, ViewSetup } from '../../platform/platform.js';

type OpenExternal = (url: string) => unknown;

export const isPreviewContents = (view: View): boolean => view.cookieStore.partition === PREVIEW_PARTITION;

/** All other addresses open in the system's browser. Without a `permission` function, the page gets no permissions. */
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

/** Returns how to set up a preview that starts at this address; null refuses it. */
export const previewSession = (url: string, openExternalSafely: OpenExternal): ViewSetup | null =>
  isLocalPreviewUrl(url) ? { partition: PREVIEW_PARTITION, guard: guardPreviewWebview(openExternalSafely) } : null;
