// A page's console as lines of text, close to what the developer tools show.
import type { Protocol } from 'devtools-protocol';
import type { ConsoleEntry } from '../platform.js';
import type { PageConnection } from './pipe.js';

type Value = Protocol.Runtime.RemoteObject;

const LEVELS: Record<string, string> = { debug: 'verbose', warning: 'warning', error: 'error', assert: 'error' };

/** Lists and plain objects show their first level. The description of an error is its stack. */
function textOfValue({ type, subtype, value, description, preview }: Value): string {
  if (subtype === 'null') return 'null';
  if (!preview || (subtype && subtype !== 'array')) return String(value ?? description ?? type);
  const members = preview.properties.map(member => {
    const text = member.type === 'string' ? JSON.stringify(member.value) : member.value || member.type;
    return subtype === 'array' ? text : `${member.name}: ${text}`;
  });
  const list = [...members, ...(preview.overflow ? ['...'] : [])].join(', ');
  return subtype === 'array' ? `[${list}]` : `{${list}}`;
}

/** Placeholders in the first argument take the next ones; the style that %c takes is dropped. */
function consoleText([first, ...rest]: Value[]): string {
  if (!first) return '';
  const fillIn = (placeholder: string) => {
    if (placeholder === '%%') return '%';
    const value = rest.shift();
    if (!value) return placeholder;
    return placeholder === '%c' ? '' : textOfValue(value);
  };
  const isFormat = first.type === 'string' && rest.length > 0;
  const head = isFormat ? textOfValue(first).replace(/%[sdifoOc%]/g, fillIn) : textOfValue(first);
  return [head, ...rest.map(textOfValue)].join(' ');
}

export function watchConsole(page: PageConnection, onEntry: (entry: ConsoleEntry) => void): void {
  page.on('Runtime.consoleAPICalled', ({ type, args, stackTrace }) => {
    const at = stackTrace?.callFrames[0];
    onEntry({ level: LEVELS[type] ?? 'info', text: consoleText(args), source: at?.url ?? '', line: (at?.lineNumber ?? -1) + 1 });
  });
  page.on('Runtime.exceptionThrown', ({ exceptionDetails: { exception, text, url = '', lineNumber } }) => {
    onEntry({ level: 'error', text: exception ? textOfValue(exception) : text, source: url, line: lineNumber + 1 });
  });
  // The browser's own messages, such as that a file was not found. It requests the icon by itself, so a missing one is no error.
  page.on('Log.entryAdded', ({ entry: { source, level, text, url = '', lineNumber = -1 } }) => {
    if (source !== 'network' || !url.endsWith('/favicon.ico')) onEntry({ level, text, source: url, line: lineNumber + 1 });
  });
}
