import './policy.js';
import './theme.css';
import { createRoot } from 'react-dom/client';
import { AppRoot } from './app/AppRoot.js';
import { closeForeignTabs } from './app/close-foreign-tabs.js';
import { guardStorage } from './app/guard-storage.js';
import { subscribeChatAndActivity } from './app/subscribe-chat-and-activity.js';
import { applyStoredThemeMode } from './stores/theme-mode.js';
import { loadStoredTheme } from './stores/theme.js';

subscribeChatAndActivity();
guardStorage();
void closeForeignTabs();
// The first paint has the user's colours.
applyStoredThemeMode();
loadStoredTheme();
createRoot(document.getElementById('root')!).render(<AppRoot />);
