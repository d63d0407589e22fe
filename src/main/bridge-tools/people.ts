// The people whom tools name in the wiki.
import { escapeHtml } from '../../contract/escape-html.js';
import { NUMERIC_ID, type ToolClient } from './client.js';
import { fullName } from './views.js';

const PEOPLE_LIMIT = 20;

export interface Person {
  id: number;
  name: string;
}
interface MemberRow {
  id: number;
  name?: string | null;
  last_name?: string | null;
  email?: string | null;
}

const displayName = (member: Partial<MemberRow>) => fullName(member.name, member.last_name).trim();

/** Finds the one member of the company with this user id, e-mail address or name. */
export async function resolvePerson(client: ToolClient, value: string): Promise<Person> {
  const ref = value.trim();
  if (NUMERIC_ID.test(ref)) {
    const answer = await client.call<{ profile?: MemberRow }>({
      path: '/users/api/member-detail',
      query: { user_id: ref },
    });
    const profile: Partial<MemberRow> = answer?.profile ?? {};
    return { id: Number(ref), name: displayName(profile) || profile.email || `User ${ref}` };
  }
  const answer = await client.api<{ users?: MemberRow[] | null }>({ path: '/users/api/members', query: { search: ref } });
  const found = answer.users ?? [];
  const isExact = (text?: string | null) => text?.toLowerCase() === ref.toLowerCase();
  const exact = found.filter(member => isExact(member.email) || isExact(displayName(member)));
  const candidates = exact.length > 0 ? exact : found;
  const [member] = candidates;
  if (!member) throw new Error(`Nobody in the company matches "${ref}". Use find_wiki_people or list_users.`);
  if (candidates.length > 1) {
    const list = candidates.slice(0, PEOPLE_LIMIT).map(m => [m.id, displayName(m), m.email].filter(Boolean).join(' '));
    throw new Error(`"${ref}" matches several people: ${list.join(', ')}. Pass the user id.`);
  }
  return { id: Number(member.id), name: displayName(member) || member.email || '' };
}

/** A mention. In a comment, it tells the person by e-mail and notification every time; in a page, only the first time. */
export const mentionChip = ({ id, name }: Person) =>
  `<span class="wkd-mention user" data-user="${id}">@${escapeHtml(name)}</span>`;
