import type { ModelProvider } from '../../common/records/provider.ts';
import type { ModelAccess, ProviderFailure } from '../kestrix/contract.ts';

export type AccessResult = { kind: 'ready'; access: ModelAccess } | { kind: 'unusable'; failure: ProviderFailure };

export interface ProviderService {
  /** With masked secrets. */
  list(): ModelProvider[];
  /** Whether any enabled provider has an enabled model. */
  hasUsableModel(): boolean;
  /**
   * Address, keys and protocol as they are now; ask at every turn. "unusable" when no model is chosen, or its provider
   * is gone or switched off: `failure` is then ready for an "error" frame.
   */
  accessTo(ref: { provider_id: string; model: string } | undefined): AccessResult;
}
