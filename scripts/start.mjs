// Plain JavaScript, so that the cache is on before the first TypeScript: a later start then needs no compiler at all.
import { enableCompileCache } from 'node:module';

enableCompileCache();
const { ensureBrowser } = await import('./setup/browser.ts');
const { ensureWindowIsBuilt } = await import('./setup/window.ts');
const { mode } = await import('../src/main/launch/flags.ts');
await Promise.all([mode === 'desktop' && ensureBrowser(), mode !== 'resetpass' && ensureWindowIsBuilt()]);
// This process becomes the host: no second start of Node.js, and signals need no forwarding.
await import('../src/main/main.ts');
