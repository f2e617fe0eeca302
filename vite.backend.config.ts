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

/** What the backend needs as it starts, and the engine for its first answer. */
const EARLY_LIBRARIES = ['zod', 'ai', /^@ai-sdk\//, /^@agentclientprotocol\//, /^@modelcontextprotocol\//];

// Loading their 350 modules one by one took most of the start of the backend, and of its engine.
export default defineConfig({
  publicDir: false,
  plugins: [keepPlaces],
  ssr: { noExternal: EARLY_LIBRARIES },
  build: {
    ssr: true,
    target: 'esnext',
    outDir,
    rolldownOptions: {
      input: {
        main: resolve(root, 'src/kestcore/main.ts'),
        kestrix: resolve(root, 'src/kestcore/running/kestrix/main.ts'),
      },
      output: { chunkFileNames: '[name].js' },
    },
  },
});
