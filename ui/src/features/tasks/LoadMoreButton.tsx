import { Button } from '../../kit/button.js';

/** Hands the focus to the list when the button is removed: after the last page, or when it is scrolled away. */
const leave = (button: HTMLButtonElement) => {
  const list = button.closest<HTMLElement>('[tabindex]');
  return () => {
    if (document.activeElement === button) list?.focus({ preventScroll: true });
  };
};

/** At the end of a group that has more tasks on the server. It keeps the focus while they come. */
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
