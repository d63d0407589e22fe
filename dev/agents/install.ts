// Installs the five agent tools before the tests run, so that no test spends its time limit on that.
import { install, TOOLS } from './tools.js';

await Promise.all(TOOLS.map(install));
