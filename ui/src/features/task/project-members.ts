import { readMember, type Member } from '../../api/backlog.js';
import { apiList } from '../../api/request.js';
import type { Source } from '../../api/source.js';

/** By the users' ids, in the server's order. */
export async function projectMembers(projectId: number, source: Source): Promise<ReadonlyMap<number, Member>> {
  const members = await apiList('/scrum/api/members', source, readMember, { project_id: projectId });
  return new Map(members.map(member => [member.user_id, member]));
}
