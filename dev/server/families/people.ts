/*
 * Answers questions about people: the caller's own profile, a searchable list of members, the
 * details of one person and the profile photos. Account records are mapped to the shapes that
 * clients expect, so that only the chosen fields leave the server.
 */
import { Refusal } from '../core/refusal.js';
import { Reply } from '../core/reply.js';
import { get, type Call, type Family } from '../core/route.js';
import { seesProject } from '../access.js';
import { fullName, PHOTOS, type Account } from '../data/people.js';
import type { Profile, User } from '../records.js';

const PAGE = 50;

export const people: Family = {
  answers: 'data',
  routes: [
    get('/settings/api/my-profile', ({ person }) => profile(person)),
    get('/users/api/members', members),
    get('/users/api/member-detail', memberDetail),
    get('/users/image_thumb/', photo),
  ],
};

const profile = ({ firstName, lastName, email, theme_color }: Account): Profile => ({
  firstName,
  lastName,
  name: firstName,
  last_name: lastName,
  email,
  theme_color,
  timezoneId: 26,
  language: 'en',
  timeFormat: '24',
});

const user = (person: Account): User => ({
  id: person.id,
  uniq_id: person.uniq_id,
  name: person.firstName,
  last_name: person.lastName,
  short_name: person.short_name,
  email: person.email,
  role: person.role,
  role_id: person.role_id,
  is_active: true,
  is_client: person.client ? 1 : 0,
});

function members({ query, world }: Call) {
  const search = query.text('search').trim().toLowerCase();
  // An empty search matches everybody, because every string includes the empty one.
  const found = world.people.where(person => `${fullName(person)} ${person.email}`.toLowerCase().includes(search));
  // A missing page counts as the first. Page 3 starts at 100, and the total still counts all
  // matches rather than this page.
  const from = (Math.max(1, query.optionalId('page') ?? 1) - 1) * PAGE;
  return { users: found.slice(from, from + PAGE).map(user), total: found.length };
}

function memberDetail({ query, world }: Call) {
  const uniqId = query.text('uniq_id');
  // The unique id wins if both are sent; the numeric id is read only without it.
  const person = uniqId ? world.people.find(item => item.uniq_id === uniqId) : world.people.get(query.id('user_id'));
  if (!person) throw new Refusal(404, 'Person not found.');
  const projects = world.projects.where(project => seesProject({ person }, project));
  return { profile: { ...user(person), phone: person.phone }, projects: projects.map(({ id, name }) => ({ id, name })) };
}

function photo({ query }: Call) {
  const file = query.text('file');
  // The own-property test keeps inherited names such as constructor from being taken for a photo
  // and called.
  const draw = Object.hasOwn(PHOTOS, file) ? PHOTOS[file] : undefined;
  return draw ? new Reply(200, { 'content-type': 'image/png' }, draw()) : new Reply(404);
}
