/*
 * Opens a dialog on a shortcut and lists what matches the typed words. Palette builds the entries
 * for views, actions and tabs and filters them itself, while matching tasks come from a separate
 * search in the current project. Choosing an entry calls close, which belongs to CommandPalette,
 * as do the open state and the theme switch.
 */
import { useCallback, useEffect, useState, type KeyboardEvent } from 'react';
import { flushSync } from 'react-dom';
import { searchForWords } from '#contract/text.js';
import { Dialog, DialogContent } from '../../kit/dialog.js';
import { CommandSections } from '../../shared/search/CommandSections.js';
import { matchesBinding, onShortcut } from '../../shared/shortcuts/dispatch.js';
import { useBindings } from '../../shared/shortcuts/user-bindings.js';
import { useThemeMode } from '../../stores/theme-mode.js';
import { useWorkbench } from '../../stores/workbench.js';
import { actionEntries, tabEntries, taskEntry, viewEntries } from './entries.js';
import { useTaskSearch } from './search.js';

/** Mounted only while the palette is open, so that it is always empty at first. */
function Palette({ close, toggleTheme }: { close: () => void; toggleTheme: () => void }) {
  const [query, setQuery] = useState('');
  const { tabs, activeTabId, project } = useWorkbench();
  const bindings = useBindings();
  const isFound = searchForWords(query);
  // An entry is matched by its label and keywords together, so "console" finds "New terminal". The
  // order here is the order of the sections below the tasks.
  const others = [viewEntries(bindings), actionEntries(bindings, toggleTheme), tabEntries(tabs, activeTabId)].map(entries =>
    entries.filter(({ label, keywords = [] }) => isFound(label, ...keywords)),
  );
  // The last argument tells the search whether the other sections already have something to show.
  const { hits, error, searching } = useTaskSearch(project, query, others.flat().length > 0);
  // The hits are not filtered again by label. Without a project their section stays empty.
  const sections = [project ? hits.map(hit => taskEntry(hit, project)) : [], ...others];
  // A running search hides the error of an earlier one.
  const news = searching ? 'Searching tasks...' : error;
  const isEmpty = sections.every(entries => entries.length === 0);
  // The news appears in one place: as the empty text if there are no entries, else as a note
  // beside them. CommandSections must not filter, since that has been done above.
  return (
    <CommandSections
      sections={sections}
      placeholder={project ? 'Search actions, tabs and tasks...' : 'Search actions and tabs...'}
      query={query}
      onQueryChange={setQuery}
      shouldFilter={false}
      onChosen={close}
      emptyText={news ?? 'Nothing found.'}
      note={isEmpty ? undefined : news}
      className="w-full"
    />
  );
}

/** Finds tasks, views, actions, settings and open tabs. */
export function CommandPalette() {
  const [open, setOpen] = useState(false);
  const { setTheme } = useThemeMode();
  // The effect returns what onShortcut returns, so that React can end the subscription on unmount.
  useEffect(() => onShortcut('palette.open', () => setOpen(true)), []);
  // Closes at once, since the chosen entry may open a popover, which an open dialog would close again.
  const close = useCallback(() => flushSync(() => setOpen(false)), []);
  const closeByKey = (event: KeyboardEvent) => {
    // Holding the shortcut down repeats the key event. Without the check for repeats, the press
    // that opened the palette could close it again.
    if (event.repeat || !matchesBinding('palette.open', event)) return;
    event.preventDefault(); // otherwise the same key press would open it again
    setOpen(false);
  };
  // The class on the root element tells which theme is in effect, whatever mode is stored.
  const toggleTheme = () => setTheme(document.documentElement.classList.contains('dark') ? 'light' : 'dark');
  return (
    <Dialog open={open} onOpenChange={setOpen}>
      <DialogContent
        bare
        title="Command palette"
        description="Search actions, open tabs and tasks"
        className="[--width:560px]"
        onKeyDown={closeByKey}
      >
        <Palette close={close} toggleTheme={toggleTheme} />
      </DialogContent>
    </Dialog>
  );
}
