import { readFileSync } from 'node:fs';
import { relative } from 'node:path';
import { fileURLToPath } from 'node:url';
import react from '@vitejs/plugin-react';
import tailwind from '@tailwindcss/vite';
import { defineConfig, type Plugin } from 'vite';

// Vite keeps the user's own value, and React's build for development is twice as large, and slower.
if (process.argv.includes('build')) process.env['NODE_ENV'] = 'production';

/** The pages of the app's windows: their address and the file they come from. */
const PAGES = {
  'index.html': 'ui/index.html',
  'signin.html': 'src/renderer/signin.html',
  'server.html': 'src/renderer/server.html',
  'dialog.html': 'src/renderer/dialog.html',
};

/**
 * The small pages may load only their own files. Pictures get into the clipboard through any of them, with a data: address.
 * The development server needs more than this.
 */
const OWN_FILES_ONLY = `<meta http-equiv="Content-Security-Policy" content="default-src 'self'; img-src 'self' data:" />`;

/** The built pages are at the top of the output folder. The development server gets the same addresses. */
function pagesAtTheTop(): Plugin {
  return {
    name: 'pages-at-the-top',
    configureServer: server =>
      void server.middlewares.use((request, _, next) => {
        const [path = '', query] = (request.url ?? '').split('?');
        const file = PAGES[(path.slice(1) || 'index.html') as keyof typeof PAGES];
        if (file) request.url = `/${file}${query ? `?${query}` : ''}`;
        next();
      }),
    generateBundle: {
      order: 'post',
      handler(_, bundle) {
        for (const [fileName, file] of Object.entries(PAGES)) {
          const page = bundle[file];
          if (page?.type !== 'asset') continue;
          delete bundle[file];
          // Nothing is shown before the script has set the theme. Otherwise dark windows would flash white at each start.
          let source = String(page.source).replaceAll('<script type="module"', '$& blocking="render"');
          if (fileName !== 'index.html') source = source.replace('<head>', `$&${OWN_FILES_ONLY}`);
          this.emitFile({ type: 'asset', fileName, source });
        }
      },
    },
  };
}

/** The app's pages may not have inline scripts, which the development server adds. So these become files. */
function inlineScriptsAsFiles(): Plugin {
  const scripts: string[] = [];
  return {
    name: 'inline-scripts-as-files',
    apply: 'serve',
    configureServer: server =>
      void server.middlewares.use('/@inline/', (request, response) => {
        response.setHeader('Content-Type', 'text/javascript');
        response.end(scripts[parseInt(request.url!.slice(1))]);
      }),
    transformIndexHtml: {
      order: 'post',
      handler: html =>
        html.replace(/<script type="module">([\s\S]*?)<\/script>/g, (_, code: string) => {
          if (!scripts.includes(code)) scripts.push(code);
          return `<script type="module" src="/@inline/${scripts.indexOf(code)}.js"></script>`;
        }),
    },
  };
}

const LICENSES = '.vite/license.md';

/** The list of licenses has the packages that scripts import. Most fonts are imported by style sheets, and demand theirs, too. */
const licensesOfFonts: Plugin = {
  name: 'licenses-of-fonts',
  apply: 'build',
  generateBundle: {
    order: 'post',
    handler(_, bundle) {
      const files = Object.values(bundle).flatMap(file => (file.type === 'asset' ? file.originalFileNames : []));
      const packages = new Set(files.flatMap(file => /node_modules.(@fontsource[^\\/]*.[^\\/]+)/.exec(file)?.[1] ?? []));
      const texts = [...packages].map(name => `\n## ${name}\n\n${readFileSync(`node_modules/${name}/LICENSE`, 'utf8')}`);
      const list = bundle[LICENSES];
      if (list?.type !== 'asset' || texts.length === 0) return this.error('The licenses of the fonts were not found.');
      delete bundle[LICENSES];
      this.emitFile({ type: 'asset', fileName: LICENSES, source: [list.source, ...texts].join('') });
    },
  },
};

/** Changes a library's code. Once a release has other code, the build stops, as its fault may have been mended. */
function changeLibrary(id: RegExp, changes: [from: string | RegExp, to: string][]): Plugin {
  return {
    name: `change-${id.source}`,
    apply: 'build',
    transform: {
      filter: { id },
      handler(code) {
        for (const [from, to] of changes) {
          const changed = code.replaceAll(from, to);
          if (changed === code) this.error(`This has changed: ${from}. If the library's fault is mended, its changes can go.`);
          code = changed;
        }
        return { code, map: null };
      },
    },
  };
}

/**
 * The scroll area's library checks a moving area in every frame, and never stops if the area is closed meanwhile:
 * https://github.com/radix-ui/primitives/issues/1973. The browser's own scroll bars would take up width, so that the content
 * would no longer be in line with the headers above.
 */
const closedScrollAreasRest = changeLibrary(/react-scroll-area/, [
  [
    /const removeUnlinkedScrollListenerRef = (\w+)\.useRef\(.*?\);/g,
    '$& $1.useEffect(() => () => removeUnlinkedScrollListenerRef.current?.(), []);',
  ],
]);

const BUFFER = 'this._terminal.buffer.active';
const COLUMNS = 'this._terminal.cols';
const continuesLine = (row: string) => `${row}>0&&${BUFFER}.getLine(${row})?.isWrapped`;

/**
 * For each row of a long line, the terminal's search begins again at the start of the line, so that one of 300 kB stops the window
 * for many seconds: https://github.com/xtermjs/xterm.js/issues/6148.
 *
 * The library comes minified. Where a row is searched, `s` and `a` are the row and the column at which that begins, `u` is the
 * whole line: its text `p` and where each of its rows begins there, `T`. `v` is the place of the column in that text, and `n` the
 * options. Where the rows are counted, `h` or `p` is the next one, or `T` on the way up, and the options are `i` or `t`.
 */
const longLinesAreSearchedOnce = changeLibrary(/addon-search/, [
  // A line is searched from its first row. Only a search for whole words, which gives up at a part of a word, needs the others.
  ['s.startRow=h,s.startCol=0,a=', `$&${continuesLine('h')}&&!i?.wholeWord?void 0:`],
  ['h.startRow=p,h.startCol=0,u=', `$&${continuesLine('p')}&&!t?.wholeWord?void 0:`],
  // The way back to the first row is a loop. It was one call inside the other, which ended in "Maximum call stack size exceeded".
  [`if(${BUFFER}.getLine(s)?.isWrapped)`, `while(${continuesLine('s')})`],
  [`return t.startRow--,t.startCol+=${COLUMNS},this._findInLine(e,t,n)`, `s--,a+=${COLUMNS}`],
  // Each match read all cells before it, and wrote the whole line in small letters.
  [
    'v=this._bufferColsToStringOffset(s,a)',
    `r=Math.min(Math.floor(a/${COLUMNS}),T.length-1),v=T[r]+this._bufferColsToStringOffset(s+r,Math.min(a-r*${COLUMNS},${COLUMNS}))`,
  ],
  ['E=n.caseSensitive?p:p.toLowerCase()', 'E=n.caseSensitive?p:u[2]??=p.toLowerCase()'],
  // After its last row, a full terminal answers the first one again. If both belong to long lines, that went on for ever.
  [`h=${BUFFER}.getLine(t+1)`, `h=t+1<${BUFFER}.length&&${BUFFER}.getLine(t+1)`],
  // "Previous match" also goes on to the matches further down in the line where it began.
  ['T>=s&&', 'T>=0&&'],
]);

/** Tests a file's path inside the project. The folders above it may have any name, such as "ui" or "src/contracts". */
const inProject = (pattern: RegExp) => (file: string) => pattern.test(relative(import.meta.dirname, file));

export default defineConfig({
  appType: 'mpa',
  publicDir: 'ui/public',
  // The app's pages reach the development server under this name: QV_DESKTOP_UI_DEV_URL.
  server: { ws: { protocol: 'ws', host: 'quorvel-ui.localhost', clientPort: 80 } },
  plugins: [
    react(),
    tailwind(),
    pagesAtTheTop(),
    inlineScriptsAsFiles(),
    licensesOfFonts,
    closedScrollAreasRest,
    longLinesAreSearchedOnce,
  ],
  worker: { format: 'es' }, // so that a worker also loads grammars only when it needs them
  build: {
    outDir: 'ui/out',
    emptyOutDir: true,
    license: true,
    target: 'esnext',
    chunkSizeWarningLimit: 1200, // in kB before compression; the benchmark measures what matters
    assetsInlineLimit: 0,
    modulePreload: { polyfill: false },
    rolldownOptions: {
      input: Object.values(PAGES).map(file => fileURLToPath(new URL(file, import.meta.url))),
      output: {
        // By default, the bundler splits what the screens share into over a hundred files, each of which is a request at the
        // start.
        codeSplitting: {
          groups: [
            { name: 'contract', tags: ['$initial'], test: inProject(/^src.contract/) }, // the small pages need only this
            // The browser parses these in parallel.
            { name: 'react', tags: ['$initial'], test: /node_modules.(react|react-dom|scheduler)[\\/]/ },
            { name: 'controls', tags: ['$initial'], test: /node_modules.(@radix-ui|@floating-ui)[\\/]/ },
            { name: 'libraries', tags: ['$initial'], test: /node_modules.*\.m?[jt]sx?$/ },
            { name: 'workbench', tags: ['$initial'], test: inProject(/^ui.src.*\.m?[jt]sx?$/) },
            { name: 'icons', test: /lucide-react/ },
            { name: 'common', test: inProject(/^ui.src.(api|kit|stores|shared.(agents|format|tabs|tasks))[\\/]/) },
          ],
        },
      },
    },
  },
});
