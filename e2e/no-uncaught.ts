// Runs before each file of tests of the running app.
import { afterEach, expect } from 'vitest';
import { uncaught } from '../dev/test-app.js';

afterEach(() => expect(uncaught.splice(0), 'uncaught errors of the page').toEqual([]));
