import type { FormerThing } from '../../../common/api/application.ts';
import type { BackendState } from '../../backend/process/state.ts';
import { isCommercialWorkspace } from '../../base/launch/flags.ts';
import { logFailure } from '../../base/log/failures.ts';
import type { HostStorage } from '../../base/storage/storage.ts';

/**
 * Hands over what former versions kept, and enters the host's own MCP servers. A backend that is not ready yet gets
 * them later; nothing waits for that.
 */
export async function scheduleBackendMigrations(
  backend: Pick<BackendState, 'isReady' | 'onChange'>,
  storage: Pick<HostStorage, 'ProcessConfig' | 'getAssistantsDir'>,
  offerMediaTools: () => Promise<void>,
  tellFailed: (things: FormerThing[]) => void,
): Promise<void> {
  if (!backend.isReady()) {
    const stopListening = backend.onChange(() => {
      stopListening();
      void scheduleBackendMigrations(backend, storage, offerMediaTools, tellFailed);
    });
    return;
  }
  await offerMediaTools();
  // An account's data is not the former installation's.
  if (isCommercialWorkspace()) return;
  await import('./hand-over/run.ts')
    .then(({ runBackendMigrations }) => runBackendMigrations(storage.ProcessConfig, storage.getAssistantsDir()))
    .then((failed) => {
      console.info('[Orvel Rure] runBackendMigrations completed');
      tellFailed(failed);
    }, logFailure('[Orvel Rure] Backend migration hook threw:'));
}
