// The engine's own process: `node kestrix.js <folder for sessions>`, with the protocol on standard input and output.
import { enableCompileCache } from 'node:module';
import { homedir } from 'node:os';
import { join } from 'node:path';

// Compiled code is kept as for the backend, where no other user of the machine can plant any.
enableCompileCache(join(homedir(), '.cache/orvel-rure/compiled', import.meta.dirname.replace(':', '')));
await import('./serve.ts');
