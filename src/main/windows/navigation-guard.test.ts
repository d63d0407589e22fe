import { beforeEach, expect, test } from 'vitest';
import type { View } from '../../platform/platform.js';
import { EMBEDDED_LOGIN_ORIGINS, guardNavigation } from './navigation-guard.js';

const SERVER = 'https://a.example';
EMBEDDED_LOGIN_ORIGINS[SERVER] = ['https://login.a.example'];
EMBEDDED_LOGIN_ORIGINS['https://b.example'] = ['https://login.b.example'];

let log: string[];
beforeEach(() => {
  log = [];
});

function guarded(embeddedLogin: boolean) {
  const context = {
    serverOrigin: SERVER,
    embeddedLogin,
    onSessionExpired: () => log.push('expired'),
    onSignedIn: () => log.push('signed in'),
  };
  const { guard, attached } = guardNavigation(context, url => log.push(`browser ${url}`));
  let arrive!: (url: string, inPage: boolean) => void;
  const view = { mayOpen: () => true, onNavigated: (f: typeof arrive) => ((arrive = f), () => {}) } as unknown as View;
  attached!(view);
  return { go: (url: string) => guard.navigate(url, 'page', view), open: (url: string) => guard.open(url, view), guard, arrive };
}

test.each([
  // address, result outside the in-app login, and during it
  ['https://a.example/scrum', 'goes', 'goes'],
  ['https://a.example/LOGIN//?next=x', 'expired', 'goes'],
  ['https://login.a.example/sso', 'browser', 'goes'],
  ['https://login.b.example/sso', 'browser', 'browser'],
  ['https://a.example.evil.example/', 'browser', 'browser'],
  ['http://a.example/', 'browser', 'browser'],
])('to %s: %s; while signing in: %s', (url, outside, during) => {
  for (const [embedded, wanted] of [
    [false, outside],
    [true, during],
  ] as const) {
    log = [];
    const went = guarded(embedded).go(url);
    expect(went ? 'goes' : log[0]?.split(' ')[0]).toBe(wanted);
  }
});

test('the in-app login ends with the first page that is no login page', () => {
  const { go, arrive } = guarded(true);
  arrive('https://login.a.example/sso', false);
  arrive(`${SERVER}/login`, false);
  arrive(`${SERVER}/home`, true); // only the address changed
  expect(log).toEqual([]);
  arrive(`${SERVER}/home`, false);
  expect(log).toEqual(['signed in']);
  expect(go(`${SERVER}/login`)).toBe(false);
  expect(log).toEqual(['signed in', 'expired']);
});

test('pop-ups show pages of the server, never its login page; only the server gets permissions', () => {
  const { open, guard } = guarded(true);
  expect([open('about:blank'), open(`${SERVER}/report`), open(`${SERVER}/login`), open('https://b.example/')]).toEqual([
    null,
    '/server.html',
    null,
    null,
  ]);
  expect(log).toEqual([`browser ${SERVER}/login`, 'browser https://b.example/']);
  const asks = (name: string, origin: string) => guard.permission!(name, origin);
  expect([asks('notifications', SERVER), asks('notifications', 'https://b.example'), asks('geolocation', SERVER)]).toEqual([
    true,
    false,
    false,
  ]);
});
