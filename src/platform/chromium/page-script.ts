// Runs in each document of a window before the document's own scripts. Creates the bridge object and <qv-view>. The function is
// sent as text, so it can use nothing from outside itself.
import type { PageConversion } from '../../contract/channel.js';
import type { PageBridge, BridgeMember, BridgeMembers } from '../platform.js';
import type { ScriptLine, ToNode, ToPage } from './page-messages.js';
import { keepPageInPlace } from './page-stay.js';
import { defineViewElement } from './page-views.js';

interface Config {
  origin: string;
  bridge: PageBridge | null;
}

const PARTS = { keepPageInPlace, defineViewElement };

export function pageScriptText(config: Config): string {
  const parts = Object.entries(PARTS).map(([name, part]) => `${name}: ${part.toString()}`);
  return `(${pageScript.toString()})(${JSON.stringify(config)}, { ${parts.join()} })`;
}

function pageScript(config: Config, parts: typeof PARTS): void {
  const scope = globalThis as unknown as { qvPost?: (message: string) => void };
  const post = scope.qvPost!;
  delete scope.qvPost;
  if (window.top !== window || location.origin !== config.origin) return;

  let last = 0;
  const waiting = new Map<number, { resolve(v: unknown): void; reject(e: Error): void }>();
  const listeners = new Map<string, Set<(payload: unknown) => void>>();
  const ask = (channel: string, args: unknown[], own = false) =>
    new Promise<unknown>((resolve, reject) => {
      waiting.set(++last, { resolve, reject });
      post(JSON.stringify({ n: last, channel, args, own } satisfies ToNode));
    });

  const sendToMain = (channel: string, ...args: unknown[]) =>
    post(JSON.stringify({ n: 0, channel, args, own: true } satisfies ToNode));

  const convert: Record<PageConversion, (value: unknown) => unknown> = {
    text: value => (value ? String(value) : ''),
    flag: Boolean,
    number: Number,
    count: value => Number(value) || 0,
    asGiven: value => value,
  };
  const member = ({ kind, channel, args: conversions }: BridgeMember) => {
    if (kind === 'invoke')
      return (...args: unknown[]) =>
        ask(
          channel,
          conversions!.map((c, i) => convert[c](args[i])),
        );
    if (kind === 'send') return (...args: unknown[]) => post(JSON.stringify({ n: 0, channel, args } satisfies ToNode));
    return (hear: (payload: unknown) => void) => {
      const listener = (payload: unknown) => hear(payload);
      if (!listeners.has(channel)) listeners.set(channel, new Set());
      listeners.get(channel)!.add(listener);
      return () => void listeners.get(channel)!.delete(listener);
    };
  };
  const build = (members: BridgeMembers): object =>
    Object.freeze(
      Object.fromEntries(
        Object.entries(members).map(([name, entry]) => [
          name,
          typeof entry.kind === 'string' ? member(entry as BridgeMember) : build(entry as BridgeMembers),
        ]),
      ),
    );
  if (config.bridge) Object.defineProperty(window, config.bridge.name, { value: build(config.bridge.members) });

  const line: ScriptLine = { ask: (channel, args) => ask(channel, args, true), sendToMain };
  parts.keepPageInPlace(line);
  const views = parts.defineViewElement(line);

  const receive = (message: ToPage) => {
    if ('answer' in message) {
      const call = waiting.get(message.answer);
      waiting.delete(message.answer);
      if (message.error === undefined) call?.resolve(message.value);
      else call?.reject(new Error(message.error));
    } else if ('push' in message) {
      for (const listener of [...(listeners.get(message.push) ?? [])]) {
        try {
          listener(message.payload);
        } catch (e) {
          console.error(`[page-bridge] ${message.push}`, e); // if it were thrown, nobody would see it, and the other listeners would miss the message
        }
      }
    } else if ('view' in message) {
      views.raiseEvent(message.view, message.event, message.detail);
    } else if ('progress' in message) {
      // The percentage goes last, since the browser puts the app's name before any title that does not begin with it.
      const title = document.title.replace(/ – \d+%$/, '');
      document.title = message.progress === null ? title : `${title} – ${message.progress}%`;
    } else if ('notice' in message) {
      // The title names the app, as the browser shows only the page's origin, a row of random letters.
      const notice = new Notification(`Quorvel: ${message.title}`, { body: message.body, icon: '/icon.png' });
      notice.addEventListener('click', () => sendToMain('notice', message.notice));
    } else {
      views.showPopup(message.popup);
    }
  };
  Object.defineProperty(window, 'qvReceive', { value: receive });
}
