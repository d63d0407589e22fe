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

/**
 * The scroll area's library checks a moving area in every frame, and never stops if the area is closed meanwhile:
 * https://github.com/radix-ui/primitives/issues/1973. The browser's own scroll bars would take up width, so that the content
 * would no longer be in line with the headers above.
 */
function closedScrollAreasRest(): Plugin {
  const watch = /const removeUnlinkedScrollListenerRef = (\w+)\.useRef\(.*?\);/;
  const endOfWatch = '$& $1.useEffect(() => () => removeUnlinkedScrollListenerRef.current?.(), []);';
  return {
    name: 'closed-scroll-areas-rest',
    apply: 'build',
    transform: {
      filter: { id: /react-scroll-area/ },
      handler(code) {
        if (!watch.test(code)) this.error('The scroll area has changed. If its fault is mended, this plugin can go.');
        return { code: code.replace(watch, endOfWatch), map: null };
      },
    },
  };
}

/** Tests a file's path inside the project. The folders above it may have any name, such as "ui" or "src/contracts". */
const inProject = (pattern: RegExp) => (file: string) => pattern.test(relative(import.meta.dirname, file));

export default defineConfig({
  appType: 'mpa',
  publicDir: 'ui/public',
  // The app's pages reach the development server under this name: QV_DESKTOP_UI_DEV_URL.
  server: { ws: { protocol: 'ws', host: 'quorvel-ui.localhost', clientPort: 80 } },
  plugins: [react(), tailwind(), pagesAtTheTop(), inlineScriptsAsFiles(), licensesOfFonts, closedScrollAreasRest()],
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
