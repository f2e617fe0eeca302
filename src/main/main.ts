import { enableCompileCache } from 'node:module';
import { homedir } from 'node:os';
import { join } from 'node:path';

// The cache only serves modules that are loaded after it is switched on. In the shared temporary folder, where Node.js
// keeps it unless told otherwise, another user of the machine could plant code for us to run. Each copy of the
// application has a place of its own there, which can be cleared when the copy is gone.
enableCompileCache(join(homedir(), '.cache/orvel-rure/compiled', import.meta.dirname.replace(':', '')));
const { runApplication } = await import('./application.ts');
await runApplication();
