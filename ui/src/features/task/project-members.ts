import type { Member } from '../../api/backlog.js';
import { apiGet } from '../../api/request.js';
import { currentSource, type Source } from '../../api/source.js';

export type MembersById = ReadonlyMap<number, Member>;

// People seldom change while the page is open, and every task of a project has the same.
const known = new Map<string, Promise<MembersById>>();

async function load(projectId: number, source: Source): Promise<MembersById> {
  const members = await apiGet<Member[] | null>('/scrum/api/members', { project_id: projectId }, source);
  return new Map((members ?? []).map(member => [Number(member.user_id), member]));
}

/** By user id, in the server's order. A failed request is forgotten, so that the next one asks again. */
export function projectMembers(projectId: number, source: Source = currentSource()): Promise<MembersById> {
  const key = `${source}:${projectId}`;
  const found = known.get(key);
  if (found) return found;
  const members = load(projectId, source);
  known.set(key, members);
  members.catch(() => known.delete(key));
  return members;
}
