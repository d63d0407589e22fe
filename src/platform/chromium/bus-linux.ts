// What the app asks of the Linux desktop over its message buses. Their library is loaded at the first use, as few starts need it.
import { isAbsolute } from 'node:path';
import { pathToFileURL } from 'node:url';
import type { MessageBus } from 'dbus-native';
import { within } from '../../system/signal.js';
import type { Notice } from './desktop.js';

/** Null where there is no such bus. */
async function connect(kind: 'systemBus' | 'sessionBus', onLost: () => void = () => {}): Promise<MessageBus | null> {
  try {
    const { default: dbus } = await import('dbus-native');
    const found = dbus[kind]();
    found.connection.on('error', onLost);
    found.connection.on('end', onLost);
    (found.connection.stream as unknown as { unref?(): void }).unref?.();
    await found.getId();
    return found;
  } catch {
    return null;
  }
}

let session: Promise<MessageBus | null> | null = null;
const sessionBus = () =>
  (session ??= connect('sessionBus', () => {
    session = null;
  }));

/** Calls `woke` after each sleep. False when the system has no service that tells of it. */
export async function watchSleep(woke: () => void): Promise<boolean> {
  const system = await connect('systemBus');
  if (!system) return false;
  system.connection.on('message', message => {
    if (message.member === 'PrepareForSleep' && message.body?.[0] === false) woke();
  });
  return system.addMatch("type='signal',interface='org.freedesktop.login1.Manager',member='PrepareForSleep'").then(
    () => true,
    () => false,
  );
}

/** KDE's taskbar and the docks of Ubuntu understand this signal. They drop the progress when the connection ends. */
export function showProgress(done: number | null): void {
  void sessionBus().then(bus =>
    bus?.sendSignal('/', 'com.canonical.Unity.LauncherEntry', 'Update', 'sa{sv}', [
      'application://quorvel.desktop',
      [
        ['progress', ['d', done ?? 0]],
        ['progress-visible', ['b', done !== null]],
      ],
    ]),
  );
}

const NOTICES = 'org.freedesktop.Notifications';
const ANSWER_MS = 3000;
type Clicks = Map<unknown, () => void>;
const listening = new WeakMap<MessageBus, Clicks>();

/** Returns the functions for clicks on notices, by the id that the service gives each notice. */
async function clicksOf(bus: MessageBus): Promise<Clicks> {
  const known = listening.get(bus);
  if (known) return known;
  const clicks: Clicks = new Map();
  listening.set(bus, clicks);
  bus.connection.on('message', ({ interface: from, member, body: [id] = [] }) => {
    if (from !== NOTICES) return;
    if (member === 'ActionInvoked') clicks.get(id)?.();
    if (member === 'ActionInvoked' || member === 'NotificationClosed') clicks.delete(id);
  });
  await bus.addMatch(`type='signal',interface='${NOTICES}'`);
  return clicks;
}

async function send(bus: MessageBus, { title, body, icon, onClick }: Notice): Promise<true> {
  const ask = <T>(member: string, more: { signature?: string; body?: unknown[] } = {}) =>
    bus.invoke<T>({ destination: NOTICES, path: '/org/freedesktop/Notifications', interface: NOTICES, member, ...more });
  const [clicks, abilities] = await Promise.all([clicksOf(bus), ask<string[]>('GetCapabilities')]);
  // Most services read markup in the body, and say so. The others would show the escaped characters.
  const text = abilities.includes('body-markup') ? body.replace(/&/g, '&amp;').replace(/</g, '&lt;').replace(/>/g, '&gt;') : body;
  // GNOME removes the notices of an app's entry once the app has ended, but that of a failed start has to stay. It has no click.
  const hints = onClick ? [['desktop-entry', ['s', 'quorvel']]] : [];
  const picture = icon && isAbsolute(icon) ? pathToFileURL(icon).href : (icon ?? ''); // a packaged build has an icon's name here
  const notice = ['Quorvel', 0, picture, title, text, ['default', 'Open'], hints, -1];
  const id = await ask('Notify', { signature: 'susssasa{sv}i', body: notice });
  if (onClick) clicks.set(id, onClick);
  return true;
}

/** False when the desktop has no notification service. */
export async function notify(notice: Notice): Promise<boolean> {
  const sent = sessionBus().then(bus => bus !== null && send(bus, notice));
  // An open connection does not keep the process running. This timer does, so that a failed start ends after its notice.
  return within(
    ANSWER_MS,
    sent.catch(() => false),
    false,
  );
}
