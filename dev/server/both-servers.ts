// A stand-in of each project server for all tests of the file that imports this, as it starts for each of them.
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
