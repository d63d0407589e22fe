// Projects, the standing instructions of the workspace, and people.
import { z } from 'zod';
import { requireRecord, NO_RECORD, NUMERIC_ID, type ToolClient } from './client.js';
import { optionalText, projectRef, text, whole } from './inputs.js';
import type { ProjectRow } from './records.js';
import { tool } from './tool.js';
import { fullName, pageOf } from './views.js';

/**
 * The keys are lower case because projectStatus lowers the word before looking it up. No code may
 * be 0, since projectStatus takes a falsy result for an unknown word.
 */
const PROJECT_STATUSES = new Map([
  ['started', 1],
  ['hold', 2],
  ['stack', 3],
  ['completed', 4],
]);
/**
 * Both must agree with the map above. STARTED is the default of a new project, and COMPLETED
 * selects a separate action when a status is updated.
 */
const [STARTED, COMPLETED] = [1, 4];
const SHORT_NAME_MAX = 5;
/**
 * Counts the requests in total, the first included. The number added to the name must stay a
 * single digit, or the short name would outgrow SHORT_NAME_MAX.
 */
const SHORT_NAME_RETRIES = 3;
const PROJECTS = '/projects/api/projects';
const PROJECT_ACTION = '/projects/api/projects/action';
const CONTEXT_ENTRIES = '/ai-chat/api/context-entries';

interface MemberRow {
  id: number;
  uniq_id?: string;
  name?: string;
  last_name?: string;
  short_name?: string;
  email?: string;
  role?: string;
  role_label?: string;
  role_id?: number;
  is_active?: boolean | null;
  status?: string;
  is_client?: unknown;
}
interface ContextEntry {
  id: number;
  title: string;
  body: string;
  project_id?: number | null;
  is_active?: boolean;
}

/**
 * Empty dates become null and an empty description becomes ''. The id is made a number, and the
 * other fields pass through as they come, undefined included.
 */
const projectView = (row: ProjectRow) => ({
  id: Number(row.id),
  uniq_id: row.uniqId,
  name: row.name,
  short_name: row.shortName,
  description: row.description || '',
  status: row.status,
  is_active: row.isActive,
  owner_id: row.userId,
  start_date: row.startDateIso || null,
  end_date: row.endDateIso || null,
  progress_pct: row.progressPct,
  total_tasks: row.totalTasks,
  total_users: row.totalUsers,
  role: row.role,
});

/**
 * The active flag is is_active unless that is null or undefined, then whether status is "active",
 * and undefined when neither is known. is_client goes through Number first, because Boolean alone
 * would take the string "0" for true.
 */
const userView = (row: MemberRow) => ({
  id: Number(row.id),
  uniq_id: row.uniq_id,
  name: fullName(row.name, row.last_name),
  short_name: row.short_name,
  email: row.email,
  role: row.role || row.role_label || null,
  role_id: row.role_id || null,
  is_active: row.is_active ?? (row.status ? row.status === 'active' : undefined),
  is_client: Boolean(Number(row.is_client)),
});

/**
 * Ignores case and surrounding blanks, so " Hold " gives 2. An unknown word throws, and the
 * message tells the agent which words it may use.
 */
function projectStatus(word: string): number {
  const code = PROJECT_STATUSES.get(word.trim().toLowerCase());
  if (!code) throw new Error('Project status must be Started, Hold, Stack or Completed.');
  return code;
}

/** Turns "Website" into WEBSI, then WEBS2 and WEBS3. */
function shortNameFor(name: string, attempt: number): string {
  // Signs and letters outside A-Z become blanks and so part words: "Data-Lab 2" gives Data, Lab
  // and 2, hence the short name DL2.
  const words = name
    .replace(/[^A-Za-z0-9 ]/g, ' ')
    .split(/\s+/)
    .filter(Boolean);
  // Several words give their initials, while a single word is used itself. A name without any
  // ASCII letter or digit leaves no words, and PRJ takes its place.
  const joined = words.length > 1 ? words.map(w => w[0]).join('') : (words[0] ?? 'PRJ');
  const base = joined.slice(0, SHORT_NAME_MAX).toUpperCase();
  // The base is cut to four characters to make room for the digit. A shorter base loses nothing:
  // DL becomes DL2 on the second attempt.
  return attempt === 0 ? base : `${base.slice(0, SHORT_NAME_MAX - 1)}${attempt + 1}`;
}

interface ProjectFilter {
  q?: string | undefined;
  status?: 'active' | 'inactive' | 'completed' | undefined;
  owner_id?: number | undefined;
  start_date?: string | undefined;
  end_date?: string | undefined;
  page?: number | undefined;
  limit?: number | undefined;
}

/**
 * The server selects by tab and q. Status, owner and dates are checked here on the rows it
 * returns, and paging comes last so that pages are counted over the matches.
 */
async function listProjects(client: ToolClient, filter: ProjectFilter) {
  const { q, status, owner_id: owner, start_date: start, end_date: end } = filter;
  // One request asks for up to 500 rows, whatever page the agent wants. Inactive projects are
  // looked for in the active tab. For completed ones the tab is the whole test, as no condition
  // below mentions them.
  const query = { tab: status === 'completed' ? 'completed' : 'active', q, page: 1, pageLimit: 500 };
  const { projects } = await client.api<{ projects?: ProjectRow[] | null }>({ path: PROJECTS, query });
  // Dates are compared as text, which works because YYYY-MM-DD sorts by time. With start
  // 2030-03-01, a project starting 2030-02-28T09:00 is cut to 2030-02-28 and dropped. A project
  // without a date passes the condition on that date.
  const rows = (projects ?? [])
    .map(projectView)
    .filter(
      p =>
        (status !== 'active' || Number(p.is_active) === 1) &&
        (status !== 'inactive' || Number(p.is_active) === 0) &&
        (!owner || Number(p.owner_id) === owner) &&
        (!start || !p.start_date || p.start_date.slice(0, 10) >= start) &&
        (!end || !p.end_date || p.end_date.slice(0, 10) <= end),
    );
  return pageOf(rows, filter.page, filter.limit);
}

/** Undefined when nobody has the address, or the members cannot be read. */
async function memberWith(client: ToolClient, email: string) {
  const search = client.api<{ users?: MemberRow[] }>({ path: '/users/api/members', query: { search: email } });
  // A failed request counts as no match, so the caller gets undefined and can go on without the
  // member.
  const { users } = await search.catch(() => ({ users: [] }));
  // The search may also return other people, so the address itself is compared, ignoring case.
  const member = users?.find(user => user.email?.toLowerCase() === email.toLowerCase());
  return member && userView(member);
}

const status = z.enum(['active', 'inactive', 'completed']).optional();
const page = whole().optional();
const limit = whole().max(100).optional();

export const projectTools = [
  tool({
    name: 'list_projects',
    description: 'List the projects you can access, optionally by status (active, inactive, completed), paged.',
    input: { status, page, limit },
    run: (input, client) => listProjects(client, input),
  }),
  tool({
    name: 'search_projects',
    description: 'Search projects by name, with optional status, owner and date filters, paged.',
    input: {
      q: optionalText,
      status,
      owner_id: z.int().optional(),
      start_date: optionalText.describe('Starting on or after (YYYY-MM-DD)'),
      end_date: optionalText.describe('Ending on or before (YYYY-MM-DD)'),
      status_group_id: z.int().optional(), // older callers pass it; it has no effect
      page,
      limit,
    },
    run: (input, client) => listProjects(client, input),
  }),
  tool({
    name: 'get_project',
    description: 'Get a project in detail: description, dates, status, progress and team.',
    input: { project_id: projectRef },
    async run({ project_id }, client) {
      // The charter's dates are read from startDate and endDate, not from the Iso fields that
      // projectView uses.
      type Charter = ProjectRow & {
        startDate?: string;
        endDate?: string;
        closedTasks?: number;
        methodologyName?: string;
        methodology?: string;
      };
      type Member = { id: number; name?: string; firstName?: string; lastName?: string; role?: string };
      const uniqId = await client.projectUniqId(project_id);
      const { project, team } = await client.api<{ project: Charter; team?: Member[] }>({
        path: '/projects/api/project-charter',
        query: { uniqId },
      });
      // The dates stand after the spread so that they replace the row's own Iso fields before
      // projectView reads them.
      return {
        ...projectView({
          ...requireRecord(project),
          startDateIso: project.startDate ?? null,
          endDateIso: project.endDate ?? null,
        }),
        closed_tasks: project.closedTasks,
        methodology: project.methodologyName || project.methodology || null,
        team: (team ?? []).map(m => ({ id: m.id, name: m.name || fullName(m.firstName, m.lastName), role: m.role })),
      };
    },
  }),
  tool({
    name: 'create_project',
    description: 'Create a project. status: Started (default), Hold, Stack or Completed.',
    input: {
      name: text(1, 100),
      description: optionalText,
      start_date: optionalText,
      end_date: optionalText,
      status: optionalText,
    },
    async run(input, client) {
      const name = input.name.trim();
      // Settled before the first request, so a word that projectStatus rejects creates nothing.
      const code = input.status === undefined ? STARTED : projectStatus(input.status);
      // Calls itself with the next attempt when the short name is taken. "Website" is sent as
      // WEBSI, then WEBS2, then WEBS3, and if that fails too, the last error is thrown.
      const create = async (attempt = 0): Promise<{ uniqId: string; shortName: string }> => {
        const shortName = shortNameFor(name, attempt);
        const body = {
          action: 'create',
          name,
          shortName,
          description: input.description ?? '',
          startDate: input.start_date,
          endDate: input.end_date,
          status: code,
        };
        try {
          const { uniqId } = await client.api<{ uniqId: string }>({ method: 'POST', path: PROJECT_ACTION, body });
          if (!uniqId) throw new Error(NO_RECORD);
          return { uniqId, shortName };
        } catch (e) {
          // Try again only if the short name is taken. Other errors would come again, or the project may exist already.
          if (attempt + 1 < SHORT_NAME_RETRIES && /short/i.test((e as Error).message)) return create(attempt + 1);
          throw e;
        }
      };
      const { uniqId, shortName } = await create();
      // The project exists even without its number. If this failed, the agent would create another one.
      const id = await client.projectId(uniqId).catch(() => undefined);
      return { uniq_id: uniqId, id, name, short_name: shortName };
    },
  }),
  tool({
    name: 'update_project',
    description: "Update a project's name, description, dates or status. Only the fields you pass change.",
    input: {
      project_id: whole(),
      name: text(1).optional(),
      description: optionalText,
      start_date: optionalText,
      end_date: optionalText,
      status: optionalText,
    },
    async run({ project_id: projectId, name, description, start_date, end_date, status }, client) {
      const act = (body: object) => client.call({ method: 'POST', path: PROJECT_ACTION, body });
      // Undefined marks a field that was not passed. An empty string is not dropped here but sent
      // like any other value.
      const fields = Object.entries({ name, description, startDate: start_date, endDate: end_date }).filter(
        ([, value]) => value !== undefined,
      );
      // These are the names used in the request, so a new start_date is reported as startDate.
      const changed = fields.map(([field]) => field);
      if (fields.length > 0) await act({ action: 'patch', projectId, ...Object.fromEntries(fields) });
      if (status !== undefined) {
        const statusId = projectStatus(status);
        // Completing has its own action, which takes no statusId. "Hold" is sent as changeStatus
        // with statusId 2.
        await act(statusId === COMPLETED ? { action: 'complete', projectId } : { action: 'changeStatus', projectId, statusId });
        changed.push('status');
      }
      // The list is empty only if neither request above was made, so this error means that nothing
      // was sent.
      if (changed.length === 0) throw new Error('Nothing to change: pass at least one field.');
      return { project_id: projectId, changed };
    },
  }),
  tool({
    name: 'get_project_context',
    description:
      'Read the saved standing context ("memory") for the workspace: company-wide entries plus a project\'s own when project_id is given. Company admins only.',
    input: { project_id: optionalText },
    async run({ project_id }, client) {
      // Entries are matched by numeric id, so the reference is resolved first. Without one,
      // projectId stays undefined, which equals no entry's number, and just the company-wide
      // entries remain.
      const projectId = project_id ? await client.projectId(project_id) : undefined;
      const { entries } = await client.api<{ entries?: ContextEntry[] | null }>({ path: CONTEXT_ENTRIES });
      // Only an is_active of false hides an entry; a missing flag counts as active. An entry
      // without a project_id is company-wide and is kept for any project.
      return (entries ?? [])
        .filter(e => e.is_active !== false && (!e.project_id || Number(e.project_id) === projectId))
        .map(({ id, title, body, project_id }) => ({ id, title, body, project_id: project_id || null }));
    },
  }),
  tool({
    name: 'add_project_context',
    description:
      'Save a standing context ("memory") entry, company-wide or for one project, so it is recalled later. Company admins only.',
    input: { title: text(1, 255), body: text(1), project_id: optionalText },
    async run({ title, body, project_id }, client) {
      // A null project_id makes the entry company-wide, which is how get_project_context reads it
      // back.
      const saved = await client.call<{ id?: number; entry?: ContextEntry }>({
        method: 'POST',
        path: CONTEXT_ENTRIES,
        body: { title, body, project_id: project_id ? await client.projectId(project_id) : null },
      });
      // An id or an entry in the reply is the proof of saving. Without this check, a reply that
      // has neither would be passed on as a success.
      if (!saved?.id && !saved?.entry)
        throw new Error(
          'The server did not save the entry: a routing issue in its AI Chat plugin sends this request to the list action, so entries cannot be added yet.',
        );
      return saved.entry ?? saved;
    },
  }),
  tool({
    name: 'list_users',
    description: 'List the people in the company, optionally matching a name or email, paged.',
    input: { search: optionalText, page },
    // The server does the paging here, unlike for projects, so page is sent along and total is the
    // server's count.
    async run({ search, page = 1 }, client) {
      const { users, total } = await client.api<{ users?: MemberRow[]; total?: number }>({
        path: '/users/api/members',
        query: { search, page },
      });
      return { items: (users ?? []).map(userView), total, page };
    },
  }),
  tool({
    name: 'get_user',
    description: "Get a person's profile by numeric id or uniq_id.",
    input: { user_id: z.string() },
    // An id that matches NUMERIC_ID is sent as user_id and anything else as uniq_id, so one input
    // serves both kinds.
    async run({ user_id }, client) {
      const { profile, projects } = await client.api<{
        profile: MemberRow & { phone?: string };
        projects?: { id: number; name: string }[];
      }>({
        path: '/users/api/member-detail',
        query: NUMERIC_ID.test(user_id) ? { user_id } : { uniq_id: user_id },
      });
      return {
        ...userView(requireRecord(profile)),
        phone: profile.phone || null,
        projects: (projects ?? []).map(({ id, name }) => ({ id, name })),
      };
    },
  }),
  tool({
    name: 'get_current_user',
    description: 'Get your own profile: id, name, email, timezone, language and role.',
    input: {},
    async run(_, client) {
      const me = await client.api<{
        firstName?: string;
        lastName?: string;
        email?: string;
        timezoneId?: unknown;
        language?: string;
        timeFormat?: unknown;
      }>({ path: '/settings/api/my-profile' });
      // The member found by address adds what the profile request does not supply, such as id and
      // role. The profile's own name and email come later and win. Without an address or a match
      // nothing is spread, and the profile's fields still make an answer.
      return {
        ...(me.email && (await memberWith(client, me.email))),
        name: fullName(me.firstName, me.lastName),
        email: me.email,
        timezone_id: me.timezoneId,
        language: me.language,
        time_format: me.timeFormat,
      };
    },
  }),
];
