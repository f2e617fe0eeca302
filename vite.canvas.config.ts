/*
 * Builds the page in `src/canvas` into the installation's canvas folder, with relative asset
 * addresses so that it works below any path. The fonts are copied once the bundle is written,
 * because the folder is emptied before that.
 */
import { cpSync } from 'node:fs';
import { resolve } from 'node:path';
import react from '@vitejs/plugin-react';
import { defineConfig } from 'vite';
import { installation } from './src/main/base/platform/installation.ts';
import { OLDEST_BROWSERS } from './vite.config.ts';

const root = import.meta.dirname;
const outDir = installation.canvasFolder;
const fonts = resolve(root, 'node_modules/@excalidraw/excalidraw/dist/prod/fonts');

export default defineConfig({
  root: resolve(root, 'src/canvas'),
  base: './',
  plugins: [
    react(),
    { name: 'copy-fonts', writeBundle: () => cpSync(fonts, resolve(outDir, 'fonts'), { recursive: true }) },
  ],
  build: {
    target: OLDEST_BROWSERS,
    outDir,
    emptyOutDir: true,
    reportCompressedSize: false,
    chunkSizeWarningLimit: 2000,
  },
});
