// Whether v4 production has ended the user's session, which any call to it may find out.
import { create } from 'zustand';
import { refreshProjects } from './use-project.js';

export const useV4Session = create(() => ({ hasEnded: false }));

/** Leads to v4's own login page. False when the user has left that without signing in. */
export async function connectV4(): Promise<boolean> {
  const isConnected = await window.qv.liveSignIn();
  if (isConnected) {
    useV4Session.setState({ hasEnded: false });
    void refreshProjects();
  }
  return isConnected;
}
