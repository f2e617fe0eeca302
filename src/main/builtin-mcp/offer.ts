import type { BackendState } from '../backend/state.ts';
import { logFailure } from '../log/failures.ts';
import type { JsonStore } from '../storage/json-store.ts';

/** Enters the host's own MCP servers in the backend. One that is not ready yet gets them later; nothing waits. */
export async function offerBuiltinServers(
  backend: Pick<BackendState, 'isReady' | 'onChange'>,
  config: JsonStore,
  offerMediaTools: () => Promise<void>,
): Promise<void> {
  if (!backend.isReady()) {
    const stopListening = backend.onChange(() => {
      stopListening();
      void offerBuiltinServers(backend, config, offerMediaTools);
    });
    return;
  }
  await offerMediaTools();
  await import('./bootstrap.ts')
    .then(({ ensureBootstrapMcpServersInDb }) => ensureBootstrapMcpServersInDb(config))
    .catch(logFailure('[Migration] MCP bootstrap failed:'));
}
