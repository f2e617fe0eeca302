import { configService } from '../../../../common/backend-client/config-service.ts';
import type { Assistant } from '../../../../common/records/assistant.ts';
import { isKestrixAssistant } from '../../../state/agents/assistant-identity.ts';
import { getMediaKind } from './media-kind.ts';

const LAST_ASSISTANT_SETTING = 'guid.lastAssistantId';

type Candidate = Pick<Assistant, 'id' | 'name' | 'enabled' | 'source' | 'agent'>;

/**
 * The one that was asked for on this visit, else the remembered one, else our own engine or, on an account, an official
 * one. Nobody is greeted by one that makes pictures where there is no studio for it. When the one that was shown until
 * now is gone, the person chooses another: the next in line may hold other rights, and would get what was written.
 */
export function pickAssistant<Item extends Candidate>(
  assistants: readonly Item[],
  askedId: string | undefined,
  rememberedId: unknown,
  { commercial = false, hasStudio = true, shownId = '' } = {},
): Item | undefined {
  const enabled = assistants.filter(
    (assistant) => assistant.enabled !== false && (hasStudio || !getMediaKind(assistant)),
  );
  const engines = enabled.filter(isKestrixAssistant);
  const asked = findAssistant(assistants, askedId);
  if (!asked && shownId && !findAssistant(enabled, shownId)) return undefined;
  return (
    asked ??
    findAssistant(enabled, rememberedId) ??
    enabled.find(({ source }) => commercial && source === 'builtin') ??
    engines.find(({ source }) => source === 'generated') ??
    engines[0] ??
    enabled[0]
  );
}

export function getRememberedAssistantId(): unknown {
  return configService.get(LAST_ASSISTANT_SETTING);
}

export function rememberAssistantId(id: string): void {
  configService
    .set(LAST_ASSISTANT_SETTING, id)
    .catch((error: unknown) => console.error('[Guid] Failed to persist selected assistant:', error));
}

/** Former versions stored ids with a prefix. */
function findAssistant<Item extends Candidate>(assistants: readonly Item[], wanted: unknown): Item | undefined {
  return assistants.find(({ id }) => wanted === id || wanted === `custom:${id}`);
}
