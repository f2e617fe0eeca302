import { clsx } from 'clsx';
import { ChevronDown } from 'lucide-react';
import { useState } from 'react';
import { useTranslation } from 'react-i18next';
import { useNavigate } from 'react-router';
import { mutate } from 'swr';
import { ipcBridge } from '../../../../common/api/ipc-bridge.ts';
import type { Assistant } from '../../../../common/records/assistant.ts';
import { Section } from '../../../base/forms/Section.tsx';
import { Button, toast } from '../../../base/kit/index.ts';
import { formatNumber } from '../../../base/language/format.ts';
import { MenuItem } from '../../../base/menus/menu.tsx';
import { Popup } from '../../../base/menus/Popup.tsx';
import { Badge } from '../../../base/widgets/Badge.tsx';
import { EllipsisText } from '../../../base/widgets/EllipsisText.tsx';
import { toAssistantDisplayInfo } from '../../../state/agents/assistant-identity.ts';
import { AssistantAvatar } from '../../../state/assistants/AssistantAvatar.tsx';
import { ASSISTANTS_KEY } from '../../../state/assistants/assistant-list.ts';
import parts from '../parts/parts.module.css';
import { getAssistantsUsingSkill } from '../parts/skill-rules.ts';
import styles from './detail.module.css';

export function SkillUsers({ skillName, assistants }: { skillName: string; assistants: readonly Assistant[] }) {
  const { t, i18n } = useTranslation();
  const navigate = useNavigate();
  const [isBusy, setBusy] = useState(false);
  const users = getAssistantsUsingSkill(skillName, assistants);
  const attachable = assistants.filter((assistant) => assistant.source !== 'builtin' && !users.includes(assistant));
  const nameOf = (assistant: Assistant) => toAssistantDisplayInfo(assistant, i18n.language).name;

  async function setAttached(assistant: Assistant, isAttached: boolean): Promise<void> {
    const without = (names: readonly string[] = []) => [...new Set(names)].filter((name) => name !== skillName);
    setBusy(true);
    try {
      // The assistant as it is by now: another window may have given it other skills.
      const current = (await ipcBridge.assistants.list.invoke()).find(({ id }) => id === assistant.id);
      const { id, enabled_skills, custom_skill_names } = current ?? assistant;
      await ipcBridge.assistants.update.invoke({
        id,
        enabled_skills: [...without(enabled_skills), ...(isAttached ? [skillName] : [])],
        // Named there, the assistant would go on counting as a user.
        ...(custom_skill_names?.includes(skillName) && { custom_skill_names: without(custom_skill_names) }),
      });
      toast.success(t('settings.skillsHub.detailAttachSuccess'));
    } catch (error) {
      console.error('Failed to update assistant skills:', error);
      toast.error(t('settings.skillsHub.detailAttachError'));
    }
    // Read anew after a failure, too: the assistant may be gone. The cache keeps its own.
    await mutate(ASSISTANTS_KEY).catch(() => {});
    setBusy(false);
  }

  const attachLabel = t('settings.skillsHub.detailAddAssistant');
  const attachButton = (
    <Popup
      label={attachLabel}
      side="bottom"
      align="end"
      isDisabled={isBusy || attachable.length === 0}
      renderTrigger={(trigger) => (
        <Button
          {...trigger}
          disabled={attachable.length === 0}
          loading={isBusy}
          icon={<ChevronDown size={14} />}
          iconPlacement="end"
        >
          {attachLabel}
        </Button>
      )}
    >
      {(closing) => (
        <div className={styles.choices}>
          {attachable.map((assistant) => (
            <MenuItem
              key={assistant.id}
              leading={<AssistantAvatar assistant={assistant} shape="circle" size={20} />}
              onClick={closing(() => void setAttached(assistant, true))}
            >
              {nameOf(assistant)}
            </MenuItem>
          ))}
        </div>
      )}
    </Popup>
  );
  const openEditor = ({ id }: Assistant) =>
    void navigate('/assistants', { state: { openAssistantEditor: true, openAssistantId: id } });

  return (
    <Section
      title={`${t('settings.skillsHub.detailUsedByTitle')} (${formatNumber(users.length, i18n.language)})`}
      action={attachButton}
    >
      {users.length === 0 && <p className={parts.hint}>{t('settings.skillsHub.detailUsedByEmpty')}</p>}
      <ul className={parts.list}>
        {users.map((assistant) => (
          <li key={assistant.id} className={parts.row}>
            <AssistantAvatar assistant={assistant} shape="circle" size={28} />
            <button type="button" className={clsx(parts.opener, parts.grow)} onClick={() => openEditor(assistant)}>
              <EllipsisText>{nameOf(assistant)}</EllipsisText>
            </button>
            {assistant.source === 'builtin' ? (
              <Badge>{t('settings.skillsHub.detailBuiltinAssistant')}</Badge>
            ) : (
              <span className={clsx(parts.control, parts.onHover)}>
                <Button
                  size="small"
                  type="text"
                  danger
                  disabled={isBusy}
                  onClick={() => void setAttached(assistant, false)}
                >
                  {t('settings.skillsHub.detailDetach')}
                </Button>
              </span>
            )}
            <span className={clsx(parts.hint, styles.view)}>{t('settings.agentManagement.viewAssistant')}</span>
          </li>
        ))}
      </ul>
    </Section>
  );
}
