import { useState } from 'react';
import { RefreshCw } from 'lucide-react';
import { IconButton, type IconButtonProps } from './icon-button.js';

export interface RefreshButtonProps extends Omit<IconButtonProps, 'label' | 'icon' | 'onClick'> {
  label?: string;
  /** The accessible name, for a screen with several of these buttons: "Refresh defects". */
  name?: string;
  loading: boolean;
  onRefresh: () => void;
}

/** The icon turns while the user waits, but not when the screen reloads by itself. In a ViewHeader, use `size="md"`. */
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
