/*
 * Turns tasks, views, actions, settings sections and open tabs into entries of one shape for the
 * command palette. Each builder takes the current data and returns plain objects, and nothing
 * happens until an entry's onSelect runs. That then goes to the workbench store, the home chat,
 * the shortcut dispatcher or one of the helpers for opening tabs.
 */
import { MessageSquarePlus, Plus, SunMoon } from 'lucide-react';
import { taskKeyOf } from '#contract/task.js';
import type { ProjectSummary } from '../../api/projects.js';
import { KeyHint } from '../../kit/key-hint.js';
import type { CommandEntry } from '../../shared/search/CommandSections.js';
import { openWebPreview } from '../../shared/tabs/open-preview.js';
import { openSettings } from '../../shared/tabs/open-settings.js';
import { openTaskTab } from '../../shared/tabs/open-task.js';
import { SETTINGS_SECTIONS } from '../../shared/tabs/settings-sections.js';
import { bindingText } from '../../shared/shortcuts/binding.js';
import { GO_TO_VIEWS, type ShortcutId } from '../../shared/shortcuts/commands.js';
import { runShortcut } from '../../shared/shortcuts/dispatch.js';
import type { Bindings } from '../../shared/shortcuts/user-bindings.js';
import { TabIcon } from '../../shared/tabs/TabIcon.js';
import { TAB_KINDS, type Tab } from '../../stores/tabs.js';
import { openHomeChat, useHomeChat } from '../../stores/chat/home-chat.js';
import { useWorkbench } from '../../stores/workbench.js';
import { activeTerminalFolder, openShell } from '../open-shell.js';
import type { TaskHit } from './search.js';

/**
 * Taken once at load, on the condition that the store does not replace its actions. The builders
 * are plain functions and could not call a hook for them.
 */
const { openTab, activateTab } = useWorkbench.getState();

const keysOf = (bindings: Bindings, id: ShortcutId) => {
  // A command without a key gives an empty value here, which is returned as it is, so the entry
  // has no key hint.
  const keys = bindingText(bindings[id]);
  return keys && <KeyHint keys={keys} />;
};

/**
 * A hit does not carry its project, so the short name for the task key comes from the project that
 * was searched. The prefix in the id keeps a task and a tab with equal ids apart in the list.
 */
export function taskEntry({ id, case_no, title, status_name }: TaskHit, project: ProjectSummary): CommandEntry {
  return {
    id: `task-${id}`,
    label: `${taskKeyOf({ case_no, project: { short_name: project.shortName } })} ${title}`,
    icon: <TabIcon kind="task" />,
    hint: status_name,
    // The source also comes from the project, since the id alone does not say where the task is
    // stored.
    onSelect: () => openTaskTab({ id, title }, project.source),
  };
}

/**
 * The command serves twice, as the entry's id and to look up its keys, so the hint follows the
 * user's bindings.
 */
export const viewEntries = (bindings: Bindings): CommandEntry[] =>
  GO_TO_VIEWS.map(({ command, kind }) => ({
    id: command,
    label: `Go to ${TAB_KINDS[kind].title}`,
    keywords: ['open', 'view', TAB_KINDS[kind].title],
    icon: <TabIcon kind={kind} />,
    hint: keysOf(bindings, command),
    onSelect: () => openTab({ kind }),
  }));

/**
 * The fixed actions come first and one entry per settings section follows. The theme switch is
 * passed in because it depends on a hook of the caller.
 */
export const actionEntries = (bindings: Bindings, toggleTheme: () => void): CommandEntry[] => [
  {
    id: 'new-terminal',
    label: 'New terminal',
    keywords: ['shell', 'console'],
    icon: <TabIcon kind="terminal" />,
    // The folder is read when the entry is chosen, not when the list is built. If the active tab
    // is not a terminal, it is undefined and the shell starts in the home folder.
    onSelect: () => void openShell(activeTerminalFolder()),
  },
  {
    id: 'open-preview',
    label: 'Open preview (local dev server)',
    keywords: ['preview', 'localhost', 'dev server'],
    icon: <TabIcon kind="preview" />,
    onSelect: () => openWebPreview(),
  },
  {
    id: 'new-chat',
    label: 'New chat',
    keywords: ['thread', 'home', 'ai'],
    icon: <MessageSquarePlus />,
    // The chat view is opened before the new chat is started in it. The store is read at this
    // moment, so the action works on its current state.
    onSelect() {
      openHomeChat();
      useHomeChat.getState().newChat();
    },
  },
  {
    id: 'new-tab-menu',
    label: 'New tab menu',
    keywords: ['launcher', 'agents'],
    icon: <Plus />,
    hint: keysOf(bindings, 'tabs.newMenu'),
    // Runs the command as its shortcut would, so the menu's own handler stays the one place that
    // opens it.
    onSelect: () => runShortcut('tabs.newMenu'),
  },
  {
    id: 'toggle-theme',
    label: 'Toggle light and dark theme',
    keywords: ['appearance', 'dark', 'light'],
    icon: <SunMoon />,
    onSelect: toggleTheme,
  },
  ...SETTINGS_SECTIONS.map(({ id, label }) => ({
    id: `settings-${id}`,
    label: `Settings: ${label}`,
    keywords: ['preferences', 'options'],
    icon: <TabIcon kind="settings" />,
    onSelect: () => openSettings(id),
  })),
];

/**
 * Tabs may share a title, so the id tells them apart. The kind is a keyword, which lets "terminal"
 * find a terminal tab whose title does not contain the word.
 */
export const tabEntries = (tabs: readonly Tab[], activeTabId: string): CommandEntry[] =>
  tabs.map(({ id, kind, title }) => ({
    id: `tab-${id}`,
    label: title,
    keywords: ['tab', kind],
    icon: <TabIcon kind={kind} />,
    hint: id === activeTabId ? 'Current tab' : 'Open tab',
    onSelect: () => activateTab(id),
  }));
