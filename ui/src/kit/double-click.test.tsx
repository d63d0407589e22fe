// @vitest-environment happy-dom
import { useState } from 'react';
import { cleanup, fireEvent, render, screen } from '@testing-library/react';
import { afterEach, expect, test } from 'vitest';
import { Menu } from './menu.js';
import { KitProvider } from './provider.js';
import { SettingsRow, SettingsSection } from './settings-rows.js';

afterEach(cleanup);

test('a double click removes one row, and not the next one that has moved up', () => {
  const Agents = () => {
    const [names, setNames] = useState(['One', 'Two', 'Three']);
    return (
      <SettingsSection title="Agents">
        {names.map(name => (
          <SettingsRow key={name} label={name}>
            <button onClick={() => setNames(names.filter(other => other !== name))}>Remove</button>
          </SettingsRow>
        ))}
      </SettingsSection>
    );
  };
  render(
    <KitProvider>
      <Agents />
    </KitProvider>,
  );
  for (const detail of [1, 2]) fireEvent.click(screen.getAllByText('Remove')[0]!, { detail });
  expect(screen.getAllByText('Remove')).toHaveLength(2);
  const takesKeyboard = fireEvent.mouseDown(screen.getAllByText('Remove')[0]!, { detail: 2 });
  expect(takesKeyboard).toBe(false);
});

test('a double click in a menu that closes does not open the row below, but the next click does', () => {
  const Inbox = () => {
    const [opened, setOpened] = useState(0);
    const [isMenuOpen, setMenuOpen] = useState(true);
    return (
      <KitProvider>
        <button onClick={() => setOpened(n => n + 1)}>Opened {opened}</button>
        {isMenuOpen && (
          <div role="menu">
            <button onClick={() => setMenuOpen(false)}>Archive</button>
          </div>
        )}
      </KitProvider>
    );
  };
  render(<Inbox />);
  fireEvent.click(screen.getByText('Archive'), { detail: 1 });
  fireEvent.click(screen.getByText('Opened 0'), { detail: 2 });
  for (const detail of [1, 2]) fireEvent.click(screen.getByText(/Opened/), { detail });
  screen.getByText('Opened 1'); // by its second half, the button says something else
});

test("a double click that closes a panel opens no menu below it, but that menu's button works elsewhere", () => {
  const Panel = () => {
    const [isOpen, setOpen] = useState(true);
    return (
      <KitProvider>
        {isOpen && <button onClick={() => setOpen(false)}>Close</button>}
        <Menu.Root>
          <Menu.Trigger>More</Menu.Trigger>
          <Menu.Content>
            <Menu.Item onSelect={() => {}}>Hand over</Menu.Item>
          </Menu.Content>
        </Menu.Root>
      </KitProvider>
    );
  };
  render(<Panel />);
  fireEvent.click(screen.getByText('Close'), { detail: 1 });
  fireEvent.pointerDown(screen.getByText('More'), { button: 0 });
  expect(screen.queryByText('Hand over')).toBeNull();
  fireEvent.pointerDown(screen.getByText('More'), { button: 0, clientX: 50 });
  screen.getByText('Hand over');
});

test('a double click ticks one item off, whether the next one takes its place or a second click would undo it', () => {
  const clicks: string[] = [];
  const Items = ({ inTable = false }) => {
    const [done, setDone] = useState<string[]>([]);
    const names = ['One', 'Two', 'Three'].toSorted((a, b) => Number(done.includes(a)) - Number(done.includes(b)));
    const items = names.map(name => (
      <button
        key={name}
        aria-label={done.includes(name) ? 'Reopen' : 'Resolve'}
        onClick={() => {
          clicks.push(name);
          setDone(now => (now.includes(name) ? now.filter(other => other !== name) : [...now, name]));
        }}
      >
        {name}
      </button>
    ));
    const row = (
      <table>
        <tbody>
          <tr aria-selected={false}>
            <td>{items}</td>
          </tr>
        </tbody>
      </table>
    );
    return <KitProvider>{inTable ? row : items}</KitProvider>;
  };
  const clickFirst = (detail: number) => fireEvent.click(screen.getAllByRole('button')[0]!, { detail });
  render(<Items />);
  [1, 2, 1].forEach(clickFirst);
  expect(clicks.splice(0)).toEqual(['One', 'Two']);
  [1, 2].forEach(detail => fireEvent.click(screen.getByText('One'), { detail }));
  expect(clicks.splice(0)).toEqual(['One']);
  cleanup();

  render(<Items inTable />); // where a double click opens a row, the row sorts out what was meant
  [1, 2].forEach(clickFirst);
  expect(clicks).toEqual(['One', 'Two']);
});
