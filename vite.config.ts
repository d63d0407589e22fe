import { fileURLToPath } from 'node:url';
import react from '@vitejs/plugin-react';
import tailwind from '@tailwindcss/vite';
import { defineConfig, type Plugin } from 'vite';

/** The pages of the app's windows: their address and the file they come from. */
const PAGES = {
  'index.html': 'ui/index.html',
  'signin.html': 'src/renderer/signin.html',
  'server.html': 'src/renderer/server.html',
  'dialog.html': 'src/renderer/dialog.html',
};

/**
 * The small pages load nothing but files of their own. Pictures go to the clipboard through any of them, by a data: address.
 * The development server needs more than this.
 */
const OWN_FILES_ONLY = `<meta http-equiv="Content-Security-Policy" content="default-src 'self'; img-src 'self' data:" />`;

/** Built pages lie at the top of the output; the development server answers for them there too. */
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
          // Nothing is painted before the script has chosen the theme, or dark windows would flash white at each start.
          let source = String(page.source).replaceAll('<script type="module"', '$& blocking="render"');
          if (fileName !== 'index.html') source = source.replace('<head>', `$&${OWN_FILES_ONLY}`);
          this.emitFile({ type: 'asset', fileName, source });
        }
      },
    },
  };
}

/** The app's pages may not hold inline scripts, which the development server adds: they become files. */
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

/**
 * While a scroll area moves, its library watches it in every frame. If the area was closed meanwhile, it would go on for ever:
 * https://github.com/radix-ui/primitives/issues/1973. The browser's own scroll bars would take room from the content, which
 * would no longer stand in line with the headers above.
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

export default defineConfig({
  appType: 'mpa',
  publicDir: 'ui/public',
  // The pages of the app know the development server by this name: QV_DESKTOP_UI_DEV_URL.
  server: { ws: { protocol: 'ws', host: 'quorvel-ui.localhost', clientPort: 80 } },
  plugins: [react(), tailwind(), pagesAtTheTop(), inlineScriptsAsFiles(), closedScrollAreasRest()],
  worker: { format: 'es' }, // so that a worker too loads grammars only when it needs them
  build: {
    outDir: 'ui/out',
    emptyOutDir: true,
    license: true,
    target: 'esnext',
    chunkSizeWarningLimit: 1200, // in kB before compression; what counts is measured by the benchmark
    assetsInlineLimit: 0,
    modulePreload: { polyfill: false },
    rolldownOptions: {
      input: Object.values(PAGES).map(file => fileURLToPath(new URL(file, import.meta.url))),
      output: {
        // Left alone, the bundler cuts what the screens share into more than a hundred files, and each is a request at the start.
        codeSplitting: {
          groups: [
            { name: 'contract', tags: ['$initial'], test: /src.contract/ }, // the small pages need no more than this
            // The browser parses these side by side.
            { name: 'react', tags: ['$initial'], test: /node_modules.(react|react-dom|scheduler)[\\/]/ },
            { name: 'controls', tags: ['$initial'], test: /node_modules.(@radix-ui|@floating-ui)[\\/]/ },
            { name: 'libraries', tags: ['$initial'], test: /node_modules.*\.m?[jt]sx?$/ },
            // The folder of the whole project may be called "ui" too: the small pages' scripts must stay out all the same.
            { name: 'workbench', tags: ['$initial'], test: /^(?!.*src.renderer).*ui.src.*\.m?[jt]sx?$/ },
            { name: 'icons', test: /lucide-react/ },
            { name: 'common', test: /ui.src.(api|kit|stores|shared.(agents|format|tabs|tasks))[\\/]/ },
          ],
        },
      },
    },
  },
});
