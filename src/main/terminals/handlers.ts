/*
 * Connects the page's terminal channels to one `Terminals` object: a create request first passes
 * through `readTerminalRequest`, the other arguments go on unchecked, and `binary` counts only if
 * it is exactly `true`.
 */
import type { Handlers } from '../../contract/channels.js';
import { readTerminalRequest } from './terminal-start.js';
import type { Terminals } from './terminals.js';

export const terminalHandlers = (terminals: Terminals): Handlers<'term'> => ({
  'term:create': request => terminals.createTerminal(readTerminalRequest(request)),
  'term:write': (id, data, binary) => terminals.writeTerminal(id, data, binary === true),
  'term:resize': (id, cols, rows) => terminals.resizeTerminal(id, cols, rows),
  'term:parsed': (id, chars) => terminals.acknowledgeOutput(id, chars),
  'term:kill': id => terminals.killTerminal(id),
});
