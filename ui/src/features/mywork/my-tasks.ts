import { useMemo } from 'react';
import { SOURCE_DESKTOP, SOURCE_V4, type Source } from '#contract/data.js';
import { anyOf } from '../../api/known-changes.js';
import type { MyTaskItem } from '../../api/my-tasks.js';
import { useRenewal } from '../../api/renewal.js';
import { isRenewingMyTasks, renewMyTasks, tasksIn, useMyTaskStore, type ProjectTasks } from '../../stores/my-tasks.js';

export interface MyTasks {
  items: readonly MyTaskItem[];
  /** Projects with more tasks than were loaded. */
  more: readonly ProjectTasks[];
  failed: readonly ProjectTasks[];
  /** Why a server's tasks are missing or out of date. */
  error: string | null;
  loading: boolean;
  /** How many projects have answered or failed, and how many there are. If a server has finished, all its projects count. */
  answered: number;
  total: number;
  /** Whether all servers have been read. */
  isRead: boolean;
}

/** The store itself knows what has to be loaded, so this always allows another request. */
const asked = { current: { at: 0, changes: 0 } };

const useServerRenewal = (source: Source): void =>
  useRenewal({
    asked,
    freshFor: 0,
    isAbout: anyOf('task', source),
    isAsking: () => isRenewingMyTasks(source),
    renew: () => void renewMyTasks(source),
  });

/** The tasks of both servers in one list. */
export function useMyTasks(): MyTasks {
  useServerRenewal(SOURCE_DESKTOP);
  useServerRenewal(SOURCE_V4);
  const { qd, v4 } = useMyTaskStore();
  return useMemo(() => {
    const servers = [qd, v4];
    const projects = servers.flatMap(server => server.projects);
    return {
      items: servers.flatMap(tasksIn),
      more: projects.filter(({ truncated }) => truncated),
      failed: projects.filter(({ failed }) => failed),
      error: [qd.error, v4.error].filter(Boolean).join(' ') || null,
      loading: servers.some(({ loading }) => loading),
      answered: servers.reduce((sum, { loading, answered, projects }) => sum + (loading ? answered : projects.length), 0),
      total: projects.length,
      isRead: servers.every(({ isRead }) => isRead),
    };
  }, [qd, v4]);
}
