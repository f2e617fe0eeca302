import { enableCompileCache } from 'node:module';
import { homedir } from 'node:os';
import { join } from 'node:path';

// The cache only serves modules that are loaded after it is switched on. In the shared temporary folder, where Node.js
// keeps it unless told otherwise, another user of the machine could plant code for us to run.
enableCompileCache(join(homedir(), '.cache/orvel-rure/compiled'));
const { runApplication } = await import('./application.ts');
await runApplication();
