// The application menu of every window.
import type { AppWindow, Dialogs, EditCommand, MenuItem, MenuLine, Platform } from '../../platform/platform.js';

const HELP_URL = 'https://help.quorvel.example';

export interface MenuActions {
  signOut: () => unknown;
  /** This also signs the user out, since the session belongs to the server. */
  changeServer: () => unknown;
  agentTracking: () => boolean;
  setAgentTracking: (enabled: boolean) => unknown;
}

export function installMenu(
  options: MenuActions & {
    platform: Pick<Platform, 'app' | 'windows' | 'views'> & { dialogs: Pick<Dialogs, 'message'> };
    isWorkbench: (w: AppWindow) => boolean;
    reloadWorkbench: (options: { fresh: boolean }) => unknown;
    openExternalSafely: (url: string) => unknown;
    checkForUpdatesInteractive: () => unknown;
    version: string;
  },
): void {
  const { app, windows, views, dialogs } = options.platform;
  const mac = process.platform === 'darwin';

  const update: MenuItem = { label: 'Check for Updates...', click: options.checkForUpdatesInteractive };
  const about = (parent: AppWindow): MenuItem => ({
    label: 'About Quorvel',
    click: () =>
      dialogs.message({ kind: 'info', message: 'Quorvel', detail: `Version ${options.version}`, buttons: ['OK'], parent }),
  });
  const quit: MenuItem = { label: process.platform === 'win32' ? 'Exit' : 'Quit', keys: 'Ctrl+Q', click: () => app.quit() };
  const account = (): MenuLine[] => {
    const checked = options.agentTracking();
    return [
      { label: 'Track AI Agent Sessions', checked, click: () => options.setAgentTracking(!checked) },
      null,
      { label: 'Change Server...', click: options.changeServer },
      { label: 'Sign Out', click: options.signOut },
    ];
  };

  windows.menu = w => {
    const edit = (label: string, command: EditCommand, keys?: string): MenuItem => ({
      label,
      ...(keys && { keys }),
      click: () => w.edit(command),
    });
    // In a window that only frames a server's page, reload that page.
    const reload = (fresh: boolean) =>
      options.isWorkbench(w) ? options.reloadWorkbench({ fresh }) : (views.in(w)[0]?.reload() ?? w.reload({ fresh }));
    return [
      mac
        ? { label: 'Quorvel', menu: [about(w), update, null, ...account(), null, quit] }
        : { label: 'File', menu: [...account(), null, quit] },
      {
        label: 'Edit',
        menu: [
          edit('Undo', 'undo', 'Ctrl+Z'),
          edit('Redo', 'redo', 'Ctrl+Shift+Z'),
          null,
          edit('Cut', 'cut', 'Ctrl+X'),
          edit('Copy', 'copy', 'Ctrl+C'),
          edit('Paste', 'paste', 'Ctrl+V'),
          edit('Delete', 'delete'),
          null,
          edit('Select All', 'selectAll', 'Ctrl+A'),
        ],
      },
      {
        label: 'View',
        menu: [
          { label: 'Reload', keys: 'Ctrl+R', click: () => reload(false) },
          { label: 'Force Reload', keys: 'Ctrl+Shift+R', click: () => reload(true) },
          { label: 'Toggle Developer Tools', keys: 'Ctrl+Shift+I', click: () => w.toggleDevTools() },
          null,
          { label: 'Actual Size', keys: 'Ctrl+0', click: () => w.zoom('actual') },
          { label: 'Zoom In', keys: 'Ctrl++', click: () => w.zoom('in') },
          { label: 'Zoom Out', keys: 'Ctrl+-', click: () => w.zoom('out') },
          null,
          { label: 'Toggle Full Screen', keys: 'F11', click: () => w.toggleFullScreen() },
        ],
      },
      {
        label: 'Window',
        menu: [
          { label: 'Minimize', click: () => w.minimize() },
          { label: 'Close', click: () => w.close() },
        ],
      },
      {
        label: 'Help',
        menu: [
          { label: 'Quorvel Help Center', click: () => options.openExternalSafely(HELP_URL) },
          ...(mac ? [] : [update, null, about(w)]),
        ],
      },
    ];
  };
}
