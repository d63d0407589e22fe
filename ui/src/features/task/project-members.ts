import { readMember, type Member } from '../../api/backlog.js';
import { apiList } from '../../api/request.js';
import { sharedLoad } from '../../api/shared-load.js';
import type { Source } from '../../api/source.js';

/** By user id, in the server's order. People seldom change while the page is open, so each project is asked once. */
export const projectMembers = sharedLoad(async (projectId: number, source: Source): Promise<ReadonlyMap<number, Member>> => {
  const members = await apiList('/scrum/api/members', source, readMember, { project_id: projectId });
  return new Map(members.map(member => [member.user_id, member]));
}).load;
