import { qv } from '../contract/channels.js';
import type { Bridge } from '../platform/platform.js';
import { membersOf } from './members.js';

export const workbenchBridge: Bridge = { name: 'qv', members: membersOf(qv) };
