import { useEffect } from 'react';

/** Fills the inbox. The feeders are loaded after the first paint, so that they do not delay the app's start. */
export function useInboxFeed(): void {
  useEffect(() => {
    const mounted = new AbortController();
    void import('./inbox-feed.js').then(({ startInboxFeed }) => startInboxFeed(mounted.signal));
    return () => mounted.abort();
  }, []);
}
