import type { Family } from '../core/route.js';
import { people } from './people.js';
import { projects } from './projects.js';
import { browserSignIn, deviceCheck, deviceTokens, loginForm, webPages } from './sign-in.js';

/** Every call that the servers answer. A new family is one more line. */
export const families: Family[] = [browserSignIn, loginForm, webPages, deviceTokens, deviceCheck, people, projects];
