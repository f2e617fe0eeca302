// Plain JavaScript, so that the cache is on before the first TypeScript: a later start then needs no compiler at all.
import { enableCompileCache } from 'node:module';

enableCompileCache();
const { ensureBrowser } = await import('./setup/browser.ts');
const { ensureBuilt } = await import('./setup/builds.ts');
const { mode } = await import('../src/main/launch/flags.ts');
await Promise.all([mode === 'desktop' && ensureBrowser(), ensureBuilt()]);
// This process becomes the host: no second start of Node.js, and signals need no forwarding.
await import('../src/main/main.ts');
