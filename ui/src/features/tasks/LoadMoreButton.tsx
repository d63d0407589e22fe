import { Button } from '../../kit/button.js';

/** At the end of a group that has more tasks on the server. */
export const LoadMoreButton = ({ loading, onClick }: { loading: boolean; onClick: () => void }) => (
  <Button kind="quiet" size="sm" disabled={loading} onClick={onClick}>
    {loading ? 'Loading...' : 'Load more'}
  </Button>
);
