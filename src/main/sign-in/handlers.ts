import type { Handlers } from '../../contract/channels.js';
import type { ConnectionOwner } from '../servers/connection-owner.js';
import { V4_WAITS, type DataSource } from '../servers/data-source.js';
import type { AppWindows } from '../windows/windows.js';
import type { Workbench } from '../windows/workbench.js';

export const signInHandlers = ({
  data,
  owner,
  windows,
  workbench,
  serverOrigin,
  signOut,
}: {
  data: DataSource;
  owner: ConnectionOwner;
  windows: AppWindows;
  workbench: Workbench;
  serverOrigin: () => string;
  signOut: () => Promise<void>;
}): Handlers<'wb:sign-out' | 'live'> => ({
  'wb:sign-out': signOut,
  'live:status': () => data.liveStatus(serverOrigin()),
  async 'live:sign-in'() {
    // If a connection were made now, it might be deleted together with the previous user's.
    if (!(await owner.confirm())) throw new Error(V4_WAITS);
    const connected = await windows.signInLive(workbench.getWorkbench(), serverOrigin());
    // All screens ask both servers again.
    if (connected) await workbench.reloadUi({ message: 'Reload the window to show your v4 projects?' });
    return connected;
  },
  async 'live:sign-out'() {
    if (!(await workbench.mayReload('Disconnect v4 and reload the window?'))) return;
    try {
      await data.signOutLive();
    } finally {
      // The user has agreed that the terminals end. Without a reload, the page would still show them as running.
      await workbench.getWorkbench()?.reload();
    }
  },
});
