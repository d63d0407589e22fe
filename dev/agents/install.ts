// Installs the five agent tools before the tests run, so that no test spends its time limit on that.
import { install, TOOLS } from './tools.js';

for (const signal of ['SIGINT', 'SIGTERM']) process.on(signal, () => process.exit(1)); // lets an install clean up
await Promise.all(TOOLS.map(install));
