import { ChevronDown } from 'lucide-react';
import { IconButton } from '../kit/icon-button.js';
import { ProductLogo } from './ProductLogo.js';

/** The main process shows the window's menu below the element with the attribute `data-app-menu`. */
export const AppMenuButton = ({ compact = false }: { compact?: boolean }) =>
  compact ? (
    <IconButton data-app-menu label="Quorvel menu" shortcut="F10" icon={<ProductLogo />} />
  ) : (
    <button
      type="button"
      data-app-menu
      aria-label="Quorvel menu"
      aria-haspopup="menu"
      className="flex h-7 min-w-0 flex-wrap items-center gap-x-2 overflow-hidden rounded-md px-2 leading-7 font-semibold hover:bg-hover"
    >
      {/* Beside the window's own buttons there is only room for the icon. The rest wraps, and is hidden. */}
      <span className="flex h-7 items-center">
        <ProductLogo />
      </span>
      Quorvel
      <ChevronDown className="size-3 text-muted-foreground" />
    </button>
  );
