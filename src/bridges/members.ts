// Turns a channel table into what the platform gives a page: names, channels and conversions, no functions.
import { isLine, type Table } from '../contract/channel.js';
import type { BridgeMembers } from '../platform/platform.js';

export const membersOf = (table: Table): BridgeMembers =>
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
