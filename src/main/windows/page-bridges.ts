// The objects by which pages reach the app: one for the workbench and one for the sign-in page, each from its channel table.
import { isLine, type Line, type Table } from '../../contract/channel.js';
import { qv } from '../../contract/channels.js';
import { qvSignIn } from '../../contract/signin.js';
import type { BridgeMember, BridgeMembers, PageBridge } from '../../platform/platform.js';

/** Converts a channel table to plain data that can be sent to a page: names, channels and conversions. */
const membersOf = (table: Table): BridgeMembers =>
  Object.fromEntries(
    Object.entries(table).map(([name, member]) => [name, isLine(member) ? memberOf(member) : membersOf(member)]),
  );

function memberOf(line: Line): BridgeMember {
  const { kind, channel } = line;
  return line.kind === 'invoke' ? { kind, channel, args: line.args.map(a => a.page) } : { kind, channel };
}

export const workbenchBridge: PageBridge = { name: 'qv', members: membersOf(qv) };
export const signInBridge: PageBridge = { name: 'qvSignIn', members: membersOf(qvSignIn) };

/** Everything that pages of the server can see of the app. */
export const webGlobals = { qvDesktop: { isDesktop: true, platform: process.platform } };
