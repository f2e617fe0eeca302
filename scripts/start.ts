import { ensureBrowser } from './setup/browser.ts';
import { ensureWindowIsBuilt } from './setup/window.ts';

await Promise.all([ensureBrowser(), ensureWindowIsBuilt()]);
// This process becomes the host: no second start of Node.js, and signals need no forwarding.
await import('../src/main/main.ts');
