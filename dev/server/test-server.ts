// The desktop server for the tests of the file that imports this, fresh for each test, and three people who are signed in: an
// admin, a developer and a client.
import { afterAll, beforeAll, beforeEach } from 'vitest';
import { signIn, type Client } from './client.js';
import { startStandIn, type StandIn } from './stand-in.js';

export let server: StandIn;
export let ann: Client;
export let bo: Client;
export let cy: Client;

beforeAll(async () => {
  server = await startStandIn({ kind: 'desktop' });
  ann = await signIn(server);
  bo = await signIn(server, 'bo.ray@quorvel.test');
  cy = await signIn(server, 'cy.orr@client.test');
});
beforeEach(() => server.reset());
afterAll(() => server.close());
