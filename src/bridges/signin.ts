import { qvSignIn } from '../contract/signin.js';
import type { Bridge } from '../platform/platform.js';
import { membersOf } from './members.js';

export const signInBridge: Bridge = { name: 'qvSignIn', members: membersOf(qvSignIn) };
