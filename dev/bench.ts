// How fast the parts are that people and agents wait for. Ends with a failure when one of them is too slow.
import { benchBridge, type BenchRow } from './bench-bridge.js';
import { benchWorkbench } from './bench-workbench.js';

const benches: (() => Promise<BenchRow[]>)[] = [benchBridge, benchWorkbench];

let slow = 0;
for (const bench of benches) {
  for (const { name, result, ok } of await bench()) {
    console.log(`${ok ? '  ' : '! '}${name}: ${result}`);
    if (!ok) slow++;
  }
}
process.exit(slow > 0 ? 1 : 0);
