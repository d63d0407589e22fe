// Stand-ins of both project servers for the tests of the file that imports this. Each test starts with fresh ones.
import { afterAll, beforeAll, beforeEach } from 'vitest';
import { startStandIn, type StandIn } from './stand-in.js';

export let desktop: StandIn;
export let v4: StandIn;

beforeAll(async () => {
  [desktop, v4] = await Promise.all([startStandIn({ kind: 'desktop' }), startStandIn({ kind: 'v4' })]);
});
beforeEach(() => {
  desktop.reset();
  v4.reset();
});
afterAll(() => Promise.all([desktop.close(), v4.close()]));
