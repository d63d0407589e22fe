// Checks which module may import which, and that no imports form a circle.
// Plain JavaScript, so that it runs before anything is built.
import { existsSync, readdirSync, readFileSync } from 'node:fs';
import { posix } from 'node:path';

/** A subject of the main process may import those on its own line and on the lines below it. */
const FLOORS = [
  ['index', 'subjects', 'channels'],
  ['chat', 'terminals', 'preview', 'automations', 'launcher', 'voice'],
  ['agents', 'collector', 'bridge', 'bridge-tools', 'git', 'project-folders'],
  ['sign-in', 'windows', 'lifecycle', 'updates', 'storage'],
  ['servers', 'settings'],
].map(floor => floor.map(subject => `src/main/${subject}`));

const MAIN = ['src/contract', 'src/system', 'src/platform/platform'];
const PAGE = ['ui/src/app', 'ui/src/features', 'ui/src/shared', 'ui/src/stores', 'ui/src/api', 'ui/src/kit', 'src/contract'];

/** What each folder or module may import beside itself. The first match applies; the rest of dev may import all but the tests. */
const LAYERS = [
  ['src/contract', []],
  ['src/system', []],
  ['src/platform', ['src/contract', 'src/system']],
  ['src/main/index', [...MAIN, 'src/main', 'src/platform/chromium']],
  ...FLOORS.flatMap((floor, i) => floor.map(subject => [subject, [...MAIN, ...FLOORS.slice(i).flat()]])),
  ['src/main', null],
  ['src/renderer', ['src/contract']],
  ['ui/src/kit', ['src/contract/text']],
  ...PAGE.slice(0, -2).map((layer, i) => [layer, PAGE.slice(i)]),
  ['ui/src', PAGE],
  ...['dev/server', 'dev/agents', 'dev/github'].map(standIn => [standIn, ['src/contract', 'src/system']]),
];
const WITHOUT_NODE = ['ui/src', 'src/contract', 'src/renderer'];

const IMPORT = /^(?:import|export)\b[^;'"]*?\bfrom '([^']+)'|^import '([^']+)'|\bimport\('([^']+)'\)/gm;

const isIn = (module, place) => module === place || module.startsWith(`${place}/`);
const featureOf = module => /^ui\/src\/features\/[^/]+/.exec(module)?.[0];
const subjectOf = module => featureOf(module) ?? /^src\/main\/[^/]+/.exec(module)?.[0];
const withoutExtension = path => path.replace(/\.[jt]sx?$/, '');

/** The module's path from the root without its extension, "node:…" as it is, or nothing for a package. */
function resolved(importer, name) {
  if (name.startsWith('#contract/')) return withoutExtension(name.replace('#', 'src/'));
  if (name.startsWith('.')) return withoutExtension(posix.join(posix.dirname(importer), name));
  return name.startsWith('node:') ? name : undefined;
}

function objection(importer, target) {
  if (isIn(target, 'e2e')) return 'only tests may import the folder "e2e"';
  if (target.startsWith('node:')) return WITHOUT_NODE.some(place => isIn(importer, place)) && 'this code runs without Node.js';
  const [layer, allowed] = LAYERS.find(([place]) => isIn(importer, place)) ?? [];
  if (!layer) return false;
  if (!allowed) return 'its subject has no floor in dev/layers.js';
  if (![layer, ...allowed].some(place => isIn(target, place))) return layer + ' may not import that';
  const feature = featureOf(target);
  const isInside = featureOf(importer) && feature && feature !== featureOf(importer) && target !== `${feature}/index`;
  return isInside && 'another feature is imported only through its index.ts';
}

/** One path for each circle in the graph. */
function circles(graph) {
  const found = [];
  const done = new Set();
  function visit(node, path) {
    if (path.includes(node)) found.push([...path.slice(path.indexOf(node)), node]);
    if (path.includes(node) || done.has(node)) return;
    for (const next of graph.get(node) ?? []) visit(next, [...path, node]);
    done.add(node);
  }
  for (const node of graph.keys()) visit(node, []);
  return found;
}

const files = ['src', 'ui/src', 'dev']
  .filter(existsSync)
  .flatMap(folder => readdirSync(folder, { recursive: true }).map(name => `${folder}/${name.replaceAll('\\', '/')}`))
  .filter(file => /\.tsx?$/.test(file) && !/\.test\.|\/node_modules\//.test(file));

const problems = [];
const modules = new Map();
const subjects = new Map();
const link = (graph, from, to) => graph.set(from, (graph.get(from) ?? new Set()).add(to));
for (const file of files) {
  const importer = withoutExtension(file);
  for (const [, ...names] of readFileSync(file, 'utf8').matchAll(IMPORT)) {
    const target = resolved(importer, names.find(Boolean));
    if (!target) continue;
    const reason = objection(importer, target);
    if (reason) problems.push(`${file} imports ${target}, but ${reason}.`);
    link(modules, importer, target);
    const [from, to] = [subjectOf(importer), subjectOf(target)];
    if (from && to && from !== to) link(subjects, from, to);
  }
}
for (const circle of [...circles(modules), ...circles(subjects)]) problems.push(`A circle of imports: ${circle.join(' > ')}`);

for (const problem of problems) console.error(problem);
process.exit(problems.length > 0 ? 1 : 0);
