import { useState } from 'react';
import { RefreshCw } from 'lucide-react';
import { IconButton, type IconButtonProps } from './icon-button.js';

export interface RefreshButtonProps extends Omit<IconButtonProps, 'label' | 'icon' | 'onClick'> {
  label?: string;
  /** The accessible name, where several stand on one screen: "Refresh defects". */
  name?: string;
  loading: boolean;
  onRefresh: () => void;
}

/** Turns while the user waits for it, and not when the screen reloads by itself. In a ViewHeader it takes `size="md"`. */
export function RefreshButton({ label = 'Refresh', name = label, loading, onRefresh, ...props }: RefreshButtonProps) {
  const [pressed, setPressed] = useState(false);
  if (pressed && !loading) setPressed(false);
  const refresh = () => {
    setPressed(true);
    onRefresh();
  };
  return (
    <IconButton
      size="sm"
      label={label}
      aria-label={name}
      icon={<RefreshCw />}
      busy={pressed && loading}
      onClick={refresh}
      {...props}
    />
  );
}
