import type { FunctionComponent } from 'react';
import type { Tab } from '../../stores/tabs.js';

/** What belongs to the active tab: its task, its folder, its agent. */
export const ContextPanel: FunctionComponent<{ tab: Tab }> = () => (
  <p className="p-4 text-muted-foreground">Details of what you have open will be shown here in a later version.</p>
);
