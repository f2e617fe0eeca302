// Plain JavaScript, so that the cache is on before the first TypeScript: a later start then needs no compiler at all.
import { enableCompileCache } from 'node:module';

enableCompileCache();
const { ensureBrowser } = await import('./setup/browser.ts');
const { mode } = await import('../src/main/launch/flags.ts');
if (mode === 'desktop') await ensureBrowser();
// This process becomes the host: no second start of Node.js, and signals need no forwarding.
const { runApplication } = await import('../src/main/application.ts');
await runApplication(async () => (await import('./setup/builds.ts')).ensureBuilt());
