// What pages get of the app: the workbench and the sign-in page an object each, made from its channel table.
import { isLine, type Table } from '../../contract/channel.js';
import { qv } from '../../contract/channels.js';
import { qvSignIn } from '../../contract/signin.js';
import type { PageBridge, BridgeMembers } from '../../platform/platform.js';

/** A channel table as plain data that can be sent to a page: names, channels and conversions. */
const membersOf = (table: Table): BridgeMembers =>
  Object.fromEntries(
    Object.entries(table).map(([name, member]) => [
      name,
      !isLine(member)
        ? membersOf(member)
        : member.kind === 'invoke'
          ? { kind: member.kind, channel: member.channel, args: member.args.map(a => a.page) }
          : { kind: member.kind, channel: member.channel },
    ]),
  );

export const workbenchBridge: PageBridge = { name: 'qv', members: membersOf(qv) };
export const signInBridge: PageBridge = { name: 'qvSignIn', members: membersOf(qvSignIn) };

/** What pages of the server see of the app, and all they see. */
export const webGlobals = { qvDesktop: { isDesktop: true, platform: process.platform } };
