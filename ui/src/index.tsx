import './policy.js';
import './theme.css';
import { createRoot } from 'react-dom/client';
import { AppRoot } from './app/AppRoot.js';
import { subscribeAgentActivity } from './app/subscribe-agent-activity.js';
import { applyStoredThemeMode } from './stores/theme-mode.js';
import { loadStoredTheme } from './stores/theme.js';

subscribeAgentActivity();
// The first paint has the user's colours.
applyStoredThemeMode();
loadStoredTheme();
createRoot(document.getElementById('root')!).render(<AppRoot />);
