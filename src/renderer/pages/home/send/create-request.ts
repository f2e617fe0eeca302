import type { CreateConversationRequest } from '../../../../common/records/conversation.ts';
import type { McpServer } from '../../../../common/records/mcp.ts';
import type { ModelChoice } from '../../../../common/records/model.ts';
import type { SkillInfo } from '../../../../common/records/skill.ts';
import { i18n } from '../../../base/language/i18n.ts';
import { collapseWhitespace } from '../../../base/values/text.ts';
import type { SendBoxDraft } from '../../../features/composer/drafts.ts';
import { mergeSendFileRefs } from '../../../features/composer/send-files.ts';
import { getFileRefPath } from '../../../state/files/file-ref.ts';
import { AUTO_EFFORT } from '../../../state/models/reasoning-effort.ts';
import { listAutoSkills } from '../../../state/skills/available-skills.ts';

export interface NewConversation {
  assistantId: string;
  locale: string;
  backend?: string;
  models: { kind: 'provider'; current: ModelChoice | undefined } | { kind: 'agent'; selectedId: string | undefined };
  mode?: string;
  thoughtLevel: { currentValue: string | null } | null;
  skills: readonly Pick<SkillInfo, 'name' | 'source' | 'is_auto_inject'>[];
  skillNames: readonly string[];
  mcpServers: readonly Pick<McpServer, 'id' | 'name' | 'transport' | 'builtin'>[];
  mcpIds: string[];
}

/** Managed Codex, too, runs on a provider's model. */
export function isOnOwnEngine({ models, backend }: Pick<NewConversation, 'models' | 'backend'>): boolean {
  return models.kind === 'provider' && backend !== 'codex';
}

export function buildCreateRequest(
  choices: NewConversation,
  { content, uploadFile, atPath }: SendBoxDraft,
  workspace: string,
): CreateConversationRequest {
  const { models, skills, skillNames, mcpIds } = choices;
  const isKestrix = isOnOwnEngine(choices);
  const autoSkills = listAutoSkills(skills);
  const servers = choices.mcpServers.filter(({ id }) => mcpIds.includes(id));
  return {
    // Under this name it gets its title from its first message.
    name: collapseWhitespace(content) || i18n.t('conversation.welcome.newConversation'),
    model: models.kind === 'provider' ? models.current : undefined,
    assistant: {
      id: choices.assistantId,
      locale: choices.locale,
      conversation_overrides: {
        model: models.kind === 'provider' ? models.current?.use_model : models.selectedId,
        permission: choices.mode,
        thought_level: choices.thoughtLevel?.currentValue ?? (isKestrix ? AUTO_EFFORT : undefined),
        skill_ids: skillNames.filter((name) => !autoSkills.includes(name)),
        disabled_builtin_skill_ids: autoSkills.filter((name) => !skillNames.includes(name)),
        mcp_ids: mcpIds,
      },
    },
    extra: {
      workspace,
      custom_workspace: workspace !== '',
      default_files: mergeSendFileRefs(uploadFile, atPath).map(getFileRefPath),
      selected_mcp_server_ids: servers.filter(({ builtin }) => !builtin).map(({ id }) => id),
      selected_session_mcp_servers: servers
        .filter(({ builtin }) => builtin || isKestrix)
        .map(({ id, name, transport }) => ({ id, name, transport })),
    },
  };
}
