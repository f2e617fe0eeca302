import { registerHooks } from 'node:module';
import { basename } from 'node:path';

// The real table, so that a new route is walked too. Node.js can load no view, and only the paths are wanted.
registerHooks({
  load: (url, context, next) =>
    url.endsWith('.tsx')
      ? { format: 'module', source: `export function ${basename(url, '.tsx')}() {}`, shortCircuit: true }
      : next(url, context),
});
export const { PAGES, REDIRECTS } = await import('../../src/renderer/app/routes/route-table.ts');
