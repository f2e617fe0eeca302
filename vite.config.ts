import { resolve } from 'node:path';
import react from '@vitejs/plugin-react';
import { defineConfig } from 'vite';

const root = import.meta.dirname;

/**
 * The oldest browsers that we serve, those of spring 2023; the README names them, too. The `lib` of the window's project
 * has only what they have, and what src/renderer/base/platform/stand-ins.ts gives them.
 */
export const OLDEST_BROWSERS = ['chrome111', 'edge111', 'firefox115', 'safari16.4'];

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
    target: OLDEST_BROWSERS,
    // For older ones `:dir(rtl)` would become a list of languages, and a Persian reply in an English window is neither.
    cssTarget: OLDEST_BROWSERS.map((browser) => browser.replace(/(?<=chrome|edge)\d+/, '120')),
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
