/*
 * A menu with a check item for each column, which reports every toggle to its caller and keeps no
 * state of its own. It stays open after a choice, so several columns can be switched in a row.
 */
import { Columns3 } from 'lucide-react';
import { IconButton } from '../../kit/icon-button.js';
import { Menu } from '../../kit/menu.js';

export interface ColumnsMenuProps {
  options: readonly { id: string; label: string }[];
  /**
   * Decides the check marks alone. A column that is merely hidden to fit stays checked and gets a
   * hint instead.
   */
  hidden: readonly string[];
  /** The columns that are hidden because the pane is too narrow. */
  autoHidden?: readonly string[];
  /**
   * Receives the state the user wants, so true means that the column is to be shown.
   */
  onToggle: (id: string, visible: boolean) => void;
}

export const ColumnsMenu = ({ options, hidden, autoHidden = [], onToggle }: ColumnsMenuProps) => (
  <Menu.Root>
    <Menu.Trigger asChild>
      <IconButton label="Columns" aria-label="Choose columns" size="sm" icon={<Columns3 />} />
    </Menu.Trigger>
    <Menu.Content align="end">
      <Menu.Label>Columns (drag headers to reorder)</Menu.Label>
      <Menu.Separator />
      {options.map(({ id, label }) => (
        <Menu.CheckItem
          key={id}
          checked={!hidden.includes(id)}
          hint={autoHidden.includes(id) && 'hidden to fit'}
          onCheckedChange={visible => onToggle(id, visible)}
          onSelect={event => event.preventDefault()} // keeps the menu open
        >
          {label}
        </Menu.CheckItem>
      ))}
    </Menu.Content>
  </Menu.Root>
);
