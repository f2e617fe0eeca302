import { useTranslation } from 'react-i18next';
import { ipcBridge } from '../../../common/api/ipc-bridge.ts';
import type { Assistant } from '../../../common/records/assistant.ts';
import type { TeamMemberDraft } from '../../../common/records/team.ts';
import { getAssistantBackend, toAssistantDisplayInfo } from '../../state/agents/assistant-identity.ts';
import { usePresetAssistants } from '../../state/assistants/preset-assistants.ts';

export interface TeamAssistantOption
  extends Pick<Assistant, 'id' | 'name' | 'avatar' | 'team_selectable' | 'team_block_reason'> {
  backend: string;
}

export function useTeamSelectableAssistants(): TeamAssistantOption[] {
  const { language } = useTranslation().i18n;
  return usePresetAssistants().presetAssistants.map((assistant) => ({
    ...assistant,
    name: toAssistantDisplayInfo(assistant, language).name,
    backend: getAssistantBackend(assistant),
  }));
}

export async function toMemberSpec(
  option: TeamAssistantOption,
  role: TeamMemberDraft['role'],
): Promise<TeamMemberDraft> {
  return { role, assistant_name: option.name, assistant_id: option.id, model: await resolveDefaultModelId(option) };
}

async function resolveDefaultModelId({ id, backend }: TeamAssistantOption): Promise<string> {
  // An assistant that cannot be read still joins, with its agent's own default.
  const detail = await ipcBridge.assistants.get.invoke({ id }).catch(() => undefined);
  const choice = detail?.defaults.model;
  const model = choice?.mode === 'fixed' ? choice.value : detail?.preferences.last_model_id;
  return model || (backend === 'gemini' ? 'auto' : 'default');
}
