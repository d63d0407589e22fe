// npm run bench: how fast the parts are that people and agents wait for. Exits with 1 when one of them is too slow.
import { writeFileSync } from 'node:fs';
import { parseArgs } from 'node:util';
import { benchAgentBoard } from './agent-board.js';
import { benchBridge } from './bridge.js';
import { benchFirstText } from './first-text.js';
import { benchCollector } from './collector.js';
import { benchGit } from './git.js';
import { benchHome } from './home.js';
import { benchLeaks } from './leaks.js';
import { benchLongUse } from './long-use.js';
import { benchMessages } from './messages.js';
import { benchRest } from './rest.js';
import { isWithin, limitText, type BenchRow } from './row.js';
import { benchStart } from './start.js';
import { benchTerminal } from './terminal.js';
import { benchTexts } from './texts.js';
import { benchWorkbench } from './workbench.js';

const { values: asked } = parseArgs({ options: { json: { type: 'string' }, only: { type: 'string' } } });
/**
 * The order of the entries is the order in which the benches run and print, and the keys are the
 * names that `--only` accepts.
 */
const benches: Record<string, () => BenchRow[] | Promise<BenchRow[]>> = {
  start: benchStart,
  'long-use': benchLongUse,
  messages: benchMessages,
  bridge: benchBridge,
  'first-text': benchFirstText,
  texts: benchTexts,
  collector: benchCollector,
  git: benchGit,
  workbench: benchWorkbench,
  home: benchHome,
  'agent-board': benchAgentBoard,
  terminal: benchTerminal,
  rest: benchRest,
  leaks: benchLeaks,
};

/**
 * Small values keep two decimals: 3.14159 becomes "3.14", 48.6 becomes "49". A row without a bare
 * value gets an empty cell.
 */
const digits = (value: number | undefined) => value?.toFixed(value < 10 ? 2 : 0) ?? '';
/**
 * The first and last cells, at 0 and 4, are aligned left, and the three between them right, so the
 * numbers line up.
 */
const line = (cells: [string, string, string, string, string]) =>
  cells
    .map((cell, i) => (i % 4 ? cell.padStart(9) : cell.padEnd(52)))
    .join('  ')
    .trimEnd();

// Checked before a bench starts. `hasOwn` also turns down inherited names such as `toString`.
if (asked.only && !Object.hasOwn(benches, asked.only)) {
  console.error(`There is no bench "${asked.only}". Choose one of: ${Object.keys(benches).join(', ')}.`);
  process.exit(1);
}

const rows: BenchRow[] = [];
console.log(`  ${line(['', '', 'app', 'bare', 'limit'])}`);
for (const [name, bench] of Object.entries(benches)) {
  if (asked.only && asked.only !== name) continue;
  // `await` takes a plain array as well as a promise. Rows print as soon as their bench ends, so a
  // later failure does not lose them from the console.
  for (const row of await bench()) {
    rows.push(row);
    console.log(`${isWithin(row) ? ' ' : '!'} ${line([row.name, row.unit, digits(row.app), digits(row.bare), limitText(row)])}`);
  }
}
if (asked.json)
  writeFileSync(
    asked.json,
    JSON.stringify(
      rows.map(row => ({ ...row, ok: isWithin(row) })),
      null,
      2,
    ),
  );
// Ends the process even if a bench has left something open.
process.exit(rows.every(isWithin) ? 0 : 1);
