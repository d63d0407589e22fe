import { useState } from 'react';
import { RefreshCw } from 'lucide-react';
import { IconButton } from './icon-button.js';

/** Turns while the user waits for it, and not whenever the section reads its list again by itself. */
export function RefreshButton({ name, loading, onRefresh }: { name: string; loading: boolean; onRefresh: () => void }) {
  const [pressed, setPressed] = useState(false);
  if (pressed && !loading) setPressed(false);
  const refresh = () => {
    setPressed(true);
    onRefresh();
  };
  return (
    <IconButton size="sm" label="Refresh" aria-label={name} icon={<RefreshCw />} busy={pressed && loading} onClick={refresh} />
  );
}
