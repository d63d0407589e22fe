import { useEffect } from 'react';

/** Keeps the inbox filled. The feeders are loaded after the first paint, so that the app's start does not wait for them. */
export function useInboxFeed(): void {
  useEffect(() => {
    const mounted = new AbortController();
    void import('./inbox-feed.js').then(({ startInboxFeed }) => startInboxFeed(mounted.signal));
    return () => mounted.abort();
  }, []);
}
