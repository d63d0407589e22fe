// @vitest-environment happy-dom
import { useState } from 'react';
import { fireEvent, render, screen } from '@testing-library/react';
import { expect, test } from 'vitest';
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
  render(<Agents />);
  for (const detail of [1, 2]) fireEvent.click(screen.getAllByText('Remove')[0]!, { detail });
  expect(screen.getAllByText('Remove')).toHaveLength(2);
});
