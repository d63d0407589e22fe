import { ChevronDown } from 'lucide-react';
import { IconButton } from '../kit/icon-button.js';
import { ProductLogo } from './ProductLogo.js';

/** The main process knows the window's menu and shows it below whatever has the attribute `data-app-menu`. */
export const AppMenuButton = ({ compact = false }: { compact?: boolean }) =>
  compact ? (
    <IconButton data-app-menu label="Quorvel menu" shortcut="F10" icon={<ProductLogo />} />
  ) : (
    <button
      type="button"
      data-app-menu
      aria-label="Quorvel menu"
      aria-haspopup="menu"
      className="flex h-7 items-center gap-2 rounded-md px-2 font-semibold hover:bg-hover"
    >
      <ProductLogo />
      Quorvel
      <ChevronDown className="size-3 text-muted-foreground" />
    </button>
  );
