/*
 * Wraps the wiki's content view in lazyView, which gets it through a dynamic import.
 */
import { lazyView } from '../../shared/tabs/lazy-view.js';

export const WikiContent = lazyView(async () => (await import('./content/WikiContent.js')).WikiContent);
