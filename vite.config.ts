import { resolve } from 'node:path';
import react from '@vitejs/plugin-react';
import { defineConfig } from 'vite';

const root = import.meta.dirname;

export default defineConfig({
  root: resolve(root, 'src/renderer'),
  publicDir: resolve(root, 'public'),
  plugins: [react()],
  // Its libraries are loaded at first use.
  worker: { format: 'es' },
  build: {
    outDir: process.env.ORVEL_WINDOW_DIR ?? resolve(root, 'dist/window'),
    emptyOutDir: true,
    manifest: true,
    modulePreload: { polyfill: false },
    // For older ones `:dir(rtl)` would become a list of languages, and a Persian reply in an English window is neither.
    cssTarget: ['chrome120', 'edge120', 'firefox115', 'safari16.4'],
    rolldownOptions: {
      input: [
        ...['index.html', 'pages/pet/index.html'].map((page) => resolve(root, 'src/renderer', page)),
        // React DOM makes errors while it loads, and locating them takes the longer the larger their file is.
        'react-dom/client',
      ],
      treeshake: {
        moduleSideEffects: [
          // The kit's dialogs import its form library, which we don't use and which doesn't say that it can be left out.
          { test: /@rc-component[\\/](form|async-validator)[\\/]/, sideEffects: false },
          // Else the first page would load each control that we have changed, whoever uses it.
          { test: /[\\/]base[\\/]kit[\\/]\w+\.tsx$/, sideEffects: false },
        ],
      },
    },
    reportCompressedSize: false,
    // The entry holds what every route needs. `npm run bench` watches its compressed size.
    chunkSizeWarningLimit: 1200,
  },
});
