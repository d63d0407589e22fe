import './policy.js';
import './theme.css';
import { startTransition } from 'react';
import { createRoot } from 'react-dom/client';
import { AppRoot } from './app/AppRoot.js';
import { guardStorage } from './app/guard-storage.js';
import { subscribeChatAndActivity } from './app/subscribe-chat-and-activity.js';
import { applyStoredThemeMode } from './stores/theme-mode.js';
import { loadStoredTheme } from './stores/theme.js';
import { refreshProjects } from './stores/use-project.js';

void refreshProjects(); // the server answers while the page renders for the first time
subscribeChatAndActivity();
void guardStorage();
// The first paint has the user's colours.
applyStoredThemeMode();
loadStoredTheme();
// A transition renders in slices, so projects that come meanwhile are in the first frame.
startTransition(() => createRoot(document.getElementById('root')!).render(<AppRoot />));
