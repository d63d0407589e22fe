import { defineConfig } from 'vite';

// Bundles the main process into a few files: Node.js takes longer to find and link hundreds of modules than to run them.
export default defineConfig({
  publicDir: false,
  // These libraries are native, or look for native helpers beside their own files.
  ssr: { noExternal: true, external: ['@lydell/node-pty', '@napi-rs/keyring', 'dbus-native'] },
  build: {
    ssr: 'src/main/index.ts',
    outDir: 'build/app/main',
    target: 'node20',
    sourcemap: true,
    license: true,
    rolldownOptions: { output: { chunkFileNames: '[name].js' } },
  },
});
