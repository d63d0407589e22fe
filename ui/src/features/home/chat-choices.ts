// The choices and fixed texts of the Home chat.

/** Marks the message box, so that the digit keys of the model picker work only while it has the focus. */
export const COMPOSER_MARK = 'data-chat-composer';
/** The agent's own login, beside its saved accounts. */
export const DEFAULT_LOGIN_VALUE = '';
export const NO_PROJECT_LABEL = 'No project';
export const FILE_DRAG_TYPE = 'Files';
export const COMMANDS_MENU_TITLE = 'Commands';
export const MENTIONS_MENU_TITLE = 'Mention a project, task, wiki page or file';

export const EFFORT_OPTIONS = [
  { value: '', label: 'Auto' },
  { value: 'low', label: 'Low' },
  { value: 'medium', label: 'Medium' },
  { value: 'high', label: 'High' },
] as const;

export const ACCESS_OPTIONS = [
  { value: 'full', label: 'Full access', hint: 'The agent can create and change items' },
  { value: 'ask', label: 'Ask before changes', hint: 'You approve each create, update or delete (not Codex)' },
  { value: 'read', label: 'Read only', hint: 'The agent can only look things up' },
] as const;

export const HOME_SUGGESTIONS = [
  'What is overdue for me?',
  'Plan the next sprint from the backlog',
  'Add a task to review the release notes, high priority, due Friday',
  'Log 2 hours on my current task',
] as const;
/** The suggestions that change nothing on the servers. */
export const READ_ONLY_SUGGESTIONS = HOME_SUGGESTIONS.slice(0, 2);
