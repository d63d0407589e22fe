/*
 * Fills the context menu of a terminal pane with the actions that are possible there. Copy and
 * paste work directly on the pane's terminal, while sharing, splitting and closing are handed to
 * the owner through two callbacks. The `PaneMenu` flags decide what is shown, and the terminal's
 * own selection decides whether Copy is enabled and how the chat item is worded.
 */
import type { Terminal } from '@xterm/xterm';
import { BookOpen, ClipboardPaste, Columns2, Copy, MessageSquare, MessageSquareShare, Rows2, X } from 'lucide-react';
import { ContextMenu } from '../../kit/context-menu.js';
import { bindingText } from '../../shared/shortcuts/binding.js';
import { useBindings } from '../../shared/shortcuts/user-bindings.js';
import { copySelection, pasteClipboard } from './clipboard.js';
import type { PaneCommand } from './key-filter.js';
import type { ShareTarget } from './share-output.js';

/** What the menu of a pane may offer. The pane's tab decides it. */
export interface PaneMenu {
  /** True in a tab, false in the details pane. */
  splittable: boolean;
  /**
   * False for the main pane, so it has no Close item.
   */
  canClose: boolean;
  /**
   * Only disables the split items, while `splittable` removes them. A tab with no room for another
   * pane still shows them, greyed out.
   */
  canSplit: boolean;
  /** The tab has a task, which can get a comment or a wiki page. */
  hasTask: boolean;
}

export interface PaneMenuItemsProps {
  terminal: Terminal;
  menu: PaneMenu;
  onShare: (target: ShareTarget) => void;
  /**
   * Takes the same commands as the pane's key filter, so a menu item and its shortcut end in the
   * same code.
   */
  onCommand: (command: PaneCommand) => void;
}

const { Item, Separator } = ContextMenu;

/** Mounted each time the menu opens, so it sees the selection as it is then. */
export function PaneMenuItems({ terminal, menu, onShare, onCommand }: PaneMenuItemsProps) {
  const bindings = useBindings();
  // Read once per mount and not followed afterwards. Without a selection, Copy is disabled but the
  // share items stay enabled, since output can be sent without one; the chat item then reads "Send
  // output to chat".
  const selected = terminal.hasSelection();
  return (
    <>
      <Item icon={<Copy />} disabled={!selected} onSelect={() => void copySelection(terminal)}>
        Copy
      </Item>
      <Item icon={<ClipboardPaste />} onSelect={() => void pasteClipboard(terminal)}>
        Paste
      </Item>
      <Separator />
      <Item icon={<MessageSquareShare />} onSelect={() => onShare('chat')}>
        {selected ? 'Send selection to chat' : 'Send output to chat'}
      </Item>
      {menu.hasTask && (
        <>
          <Item icon={<MessageSquare />} onSelect={() => onShare('comment')}>
            Add to task as comment
          </Item>
          <Item icon={<BookOpen />} onSelect={() => onShare('wiki')}>
            Save to task wiki page
          </Item>
        </>
      )}
      {menu.splittable && (
        <>
          <Separator />
          <Item
            icon={<Columns2 />}
            shortcut={bindingText(bindings['terminal.splitRight'])}
            disabled={!menu.canSplit}
            onSelect={() => onCommand('splitRight')}
          >
            Split right
          </Item>
          <Item
            icon={<Rows2 />}
            shortcut={bindingText(bindings['terminal.splitDown'])}
            disabled={!menu.canSplit}
            onSelect={() => onCommand('splitDown')}
          >
            Split down
          </Item>
        </>
      )}
      {menu.canClose && (
        <Item icon={<X />} shortcut={bindingText(bindings['terminal.closePane'])} onSelect={() => onCommand('close')}>
          Close pane
        </Item>
      )}
    </>
  );
}
