import { Button } from '../../kit/button.js';

/** Passes the focus to the list when the button is removed, after the last page or by scrolling. */
const leave = (button: HTMLButtonElement) => {
  const list = button.closest<HTMLElement>('[tabindex]');
  return () => {
    if (document.activeElement === button) list?.focus({ preventScroll: true });
  };
};

/** Shown at the end of a group that has more tasks on the server. Keeps the focus while they are loading. */
export const LoadMoreButton = ({ loading, onClick }: { loading: boolean; onClick: () => void }) => (
  <Button
    ref={leave}
    kind="quiet"
    size="sm"
    aria-disabled={loading || undefined}
    onClick={() => loading || onClick()}
    className="aria-disabled:opacity-45"
  >
    {loading ? 'Loading...' : 'Load more'}
  </Button>
);
