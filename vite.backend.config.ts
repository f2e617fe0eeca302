import { relative, resolve } from 'node:path';
import { defineConfig, type Plugin } from 'vite';
import { installation } from './src/main/base/platform/installation.ts';

const root = import.meta.dirname;
const outDir = installation.backendFolder;

/** A module finds its texts, pictures and workers beside its source, which is installed too. */
const keepPlaces: Plugin = {
  name: 'keep-places',
  transform: {
    filter: { id: /\.ts$/, code: /import\.meta\./ },
    handler(code, id) {
      const url = `new URL(${JSON.stringify(relative(outDir, id).replaceAll('\\', '/'))}, import.meta.url)`;
      return code
        .replaceAll('import.meta.url', `${url}.href`)
        .replaceAll('import.meta.dirname', `process.getBuiltinModule('node:url').fileURLToPath(new URL('.', ${url}))`);
    },
  },
};

// Loading its 350 modules one by one took most of the backend's start. Of the libraries only zod is needed that early.
export default defineConfig({
  publicDir: false,
  plugins: [keepPlaces],
  ssr: { noExternal: ['zod'] },
  build: {
    ssr: resolve(root, 'src/kestcore/main.ts'),
    target: 'esnext',
    outDir,
    rolldownOptions: { output: { chunkFileNames: '[name].js' } },
  },
});
