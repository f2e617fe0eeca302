import { existsSync } from 'node:fs';
import { join } from 'node:path';
import { SOURCE_DESCRIPTOR_FILE } from '../../src/main/backend/process/managed-codex.ts';
import { productEnvironment } from '../../src/main/base/platform/packaged-environment.ts';
import { listPlaced } from './contents.ts';

const CODEX_FOLDER = `resources/bundled-codex/${process.platform}-${process.arch}`;

/** What sets one package apart from another of the same version. */
export interface Edition {
  /** The configuration that the installed host reads at its start. */
  product?: object;
  canvasPath: string;
  files: [path: string, source: string][];
}

/** The variables that make a checkout the account edition make a release one too. Throws when that could not work. */
export function describeEdition(env: NodeJS.ProcessEnv, codexRoot: string): Edition {
  if (env.ORVEL_COMMERCIAL_ENABLED !== '1') return { canvasPath: 'dist/canvas', files: [] };

  const accountUrl = env.ORVEL_ACCOUNT_URL;
  const product = { schemaVersion: 1, commercialEnabled: true, codexEnabled: true, accountUrl, canvasDist: 'canvas' };
  try {
    productEnvironment(product);
  } catch (cause) {
    throw new Error('The account edition needs an HTTPS origin in ORVEL_ACCOUNT_URL', { cause });
  }
  const descriptor = join(codexRoot, SOURCE_DESCRIPTOR_FILE);
  if (!existsSync(descriptor)) throw new Error('The account edition needs its Codex: run `npm run bundle:codex`');
  return {
    product,
    canvasPath: join('resources', product.canvasDist),
    files: [[SOURCE_DESCRIPTOR_FILE, descriptor], ...listPlaced(join(codexRoot, CODEX_FOLDER), CODEX_FOLDER)],
  };
}
