// `npm run bundle:codex`: makes the Codex that the account edition runs, for this checkout and the releases made of it.
import { join } from 'node:path';
import { fetchCodexAdapter } from './codex-bundle/adapter.ts';
import { writeCodexBundle } from './codex-bundle/bundle.ts';

console.log(`Wrote ${writeCodexBundle(join(import.meta.dirname, '..'), fetchCodexAdapter())}`);
