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
  const scope = globalThis as unknown as { qvPost?: (m: string) => void };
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

  const tell = (channel: string, ...args: unknown[]) => post(JSON.stringify({ n: 0, channel, args, own: true } satisfies ToNode));

  const convert: Record<PageConversion, (v: unknown) => unknown> = {
    text: v => (v ? String(v) : ''),
    flag: Boolean,
    number: Number,
    count: v => Number(v) || 0,
    asGiven: v => v,
  };
  const member = ({ kind, channel, args: conversions }: BridgeMember) => {
    if (kind === 'invoke')
      return (...args: unknown[]) =>
        ask(
          channel,
          conversions!.map((c, i) => convert[c](args[i])),
        );
    if (kind === 'send') return (...args: unknown[]) => post(JSON.stringify({ n: 0, channel, args } satisfies ToNode));
    return (f: (payload: unknown) => void) => {
      const listener = (payload: unknown) => f(payload);
      if (!listeners.has(channel)) listeners.set(channel, new Set());
      listeners.get(channel)!.add(listener);
      return () => void listeners.get(channel)!.delete(listener);
    };
  };
  const build = (members: BridgeMembers): object =>
    Object.freeze(
      Object.fromEntries(
        Object.entries(members).map(([name, m]) => [
          name,
          typeof m.kind === 'string' ? member(m as BridgeMember) : build(m as BridgeMembers),
        ]),
      ),
    );
  if (config.bridge) Object.defineProperty(window, config.bridge.name, { value: build(config.bridge.members) });

  const line: ScriptLine = { ask: (channel, args) => ask(channel, args, true), tell };
  parts.keepPageInPlace(line);
  const views = parts.defineViewElement(line);

  const receive = (m: ToPage) => {
    if ('answer' in m) {
      const w = waiting.get(m.answer);
      waiting.delete(m.answer);
      if (m.error === undefined) w?.resolve(m.value);
      else w?.reject(new Error(m.error));
    } else if ('push' in m) {
      for (const f of [...(listeners.get(m.push) ?? [])]) {
        try {
          f(m.payload);
        } catch (e) {
          console.error(`[page-bridge] ${m.push}`, e); // if it were thrown, nobody would see it, and the other listeners would miss the message
        }
      }
    } else if ('view' in m) {
      views.take(m.view, m.event, m.detail);
    } else if ('progress' in m) {
      // The percentage goes last, since the browser puts the app's name before any title that does not begin with it.
      const title = document.title.replace(/ – \d+%$/, '');
      document.title = m.progress === null ? title : `${title} – ${m.progress}%`;
    } else if ('notice' in m) {
      // The title names the app, as the browser shows only the page's origin, a row of random letters.
      const notice = new Notification(`Quorvel: ${m.title}`, { body: m.body, icon: '/icon.png' });
      notice.addEventListener('click', () => tell('notice', m.notice));
    } else {
      views.showPopup(m.popup);
    }
  };
  Object.defineProperty(window, 'qvReceive', { value: receive });
}
