// @vitest-environment happy-dom
import { useState } from 'react';
import { fireEvent, render, screen } from '@testing-library/react';
import { expect, test } from 'vitest';
import { KitProvider } from './provider.js';
import { SettingsRow, SettingsSection } from './settings-rows.js';

test('a double click removes one row, not also the next one that has moved up', () => {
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
  screen.getByText('Opened 2');
});
