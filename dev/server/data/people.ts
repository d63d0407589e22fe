/*
 * Provides the three accounts that the sample data is built on, and the pictures of those who have
 * one. Projects, teams and agent sessions refer to these people by the fixed numbers 7, 8 and 9,
 * so a changed number has to be changed there too.
 */
import { portrait } from '../core/picture.js';
import { Table } from '../core/table.js';
import type { Id, Uid } from '../records.js';
import { uid, type Kind } from './kind.js';

/** Somebody who can sign in. */
export interface Account {
  id: Id;
  /**
   * Differs between the two servers for the same `id`: person 7 is "qd-person-7" on the desktop
   * server and "v4-person-7" on the other.
   */
  uniq_id: Uid;
  firstName: string;
  lastName: string;
  short_name: string;
  email: string;
  phone: string;
  role: string;
  role_id: Id;
  /** An admin of the whole company. */
  admin: boolean;
  client: boolean;
  /**
   * A key of PHOTOS, or null for somebody without a picture.
   */
  photo: string | null;
  theme_color: string | null;
}

export const fullName = ({ firstName, lastName }: Account) => `${firstName} ${lastName}`;

export const startPeople = (kind: Kind) =>
  new Table<Account>('Person', [
    {
      id: 7,
      uniq_id: uid(kind, 'person', 7),
      firstName: 'Ann',
      lastName: 'Lee',
      short_name: 'AL',
      email: 'ann.lee@quorvel.test',
      phone: '+44 20 7946 0107',
      role: 'Admin',
      role_id: 1,
      admin: true,
      client: false,
      photo: 'ann-lee.png',
      theme_color: '#2563eb',
    },
    {
      id: 8,
      uniq_id: uid(kind, 'person', 8),
      firstName: 'Bo',
      lastName: 'Ray',
      short_name: 'BR',
      email: 'bo.ray@quorvel.test',
      phone: '+44 20 7946 0108',
      role: 'Developer',
      role_id: 3,
      admin: false,
      client: false,
      photo: 'bo-ray.png',
      theme_color: null,
    },
    {
      id: 9,
      uniq_id: uid(kind, 'person', 9),
      firstName: 'Cy',
      lastName: 'Orr',
      short_name: 'CO',
      email: 'cy.orr@client.test',
      phone: '',
      role: 'Client',
      role_id: 5,
      admin: false,
      client: true,
      // Without a photo, so that the app also shows initials.
      photo: null,
      theme_color: null,
    },
  ]);

/**
 * Functions rather than finished buffers, so a portrait is drawn when it is asked for and not when
 * the module loads.
 */
export const PHOTOS: Record<string, () => Buffer> = {
  'ann-lee.png': () => portrait([203, 221, 240], [44, 82, 130], [94, 58, 36]),
  'bo-ray.png': () => portrait([222, 230, 210], [74, 103, 65], [35, 31, 32]),
};
