import { enableCompileCache } from 'node:module';

// The cache only serves modules that are loaded after it is switched on.
enableCompileCache();
const { runApplication } = await import('./application.ts');
await runApplication();
