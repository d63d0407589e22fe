// How long the app needs for what agents write back, against Markdown's own parser.
import { micromark } from 'micromark';
import { gfm, gfmHtml } from 'micromark-extension-gfm';
import { rewriteText } from '../../src/main/bridge-tools/texts/rewrite-text.js';
import type { BenchRow } from './row.js';

const ROWS = 3000;
const HEAD = '| Nr | Part | Where |\n| --- | --- | --- |\n';

function timeOf(run: () => void): number {
  const started = performance.now();
  run();
  return performance.now() - started;
}
const parse = (markdown: string) => micromark(markdown, { extensions: [gfm()], htmlExtensions: [gfmHtml()] });

export function benchTexts(): BenchRow[] {
  const long = Array.from({ length: 500 }, (_, nth) => `Paragraph ${nth}: ${'some words '.repeat(36)}`).join('\n\n');
  const rows = Array.from({ length: ROWS }, (_, nth) => `| ${nth} | lamp ${nth} | [shelf ${nth % 9}](https://e.test/${nth}) |`);
  const translated = rows.map(row => row.replace('lamp', 'Lampe').replace('shelf', 'Regal'));
  const tables = [rows, rows.toReversed(), translated].map(lines => HEAD + lines.join('\n'));

  parse(long); // the first text takes longer
  const stored = parse(long);
  const corrected = long.replace('Paragraph 250', 'Section 250');
  return [
    {
      name: 'A corrected word in 200,000 characters',
      unit: 'ms',
      app: timeOf(() => rewriteText(stored, corrected)),
      bare: timeOf(() => parse(corrected)),
      limit: { mostTimes: 15 },
    },
    {
      name: `${ROWS} rows: new, sorted, translated`,
      unit: 'ms',
      app: timeOf(() => {
        let table = '<p>a</p>';
        for (const written of tables) table = rewriteText(table, written);
      }),
      bare: timeOf(() => tables.forEach(parse)),
      limit: { mostTimes: 15 },
    },
  ];
}
