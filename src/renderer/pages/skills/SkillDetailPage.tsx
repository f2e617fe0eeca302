import { useTranslation } from 'react-i18next';
import { useNavigate, useParams } from 'react-router';
import type { SkillInfo } from '../../../common/records/skill.ts';
import { Section } from '../../base/forms/Section.tsx';
import { Button } from '../../base/kit/index.ts';
import { BackButton } from '../../base/widgets/BackButton.tsx';
import { Badge } from '../../base/widgets/Badge.tsx';
import { Page } from '../../base/widgets/Page.tsx';
import { EmptyState, FailedState, LoadingState } from '../../base/widgets/states.tsx';
import { SettingsPageWrapper } from '../../features/settings-frame/SettingsPageWrapper.tsx';
import { useAssistantList } from '../../state/assistants/assistant-list.ts';
import { useTalkToButler } from '../../state/assistants/talk-to-butler.ts';
import { getSkillDisplayDescription, getSkillDisplayName, useSkillList } from '../../state/skills/available-skills.ts';
import styles from './detail/detail.module.css';
import { SkillFileBrowser } from './detail/SkillFileBrowser.tsx';
import { SkillUsers } from './detail/SkillUsers.tsx';
import { LetterAvatar } from './parts/LetterAvatar.tsx';
import parts from './parts/parts.module.css';
import { useSkillsPlace } from './parts/place.ts';
import { getSkillAvatarTone, getSkillGroup } from './parts/skill-rules.ts';

const BADGE_KEYS = {
  custom: 'settings.skillsHub.tabCustom',
  official: 'settings.skillsHub.tabOfficial',
  extension: 'settings.extensionSkills',
  auto: 'settings.autoInjectedSkills',
};

export function SkillDetailPage() {
  const { t } = useTranslation();
  const navigate = useNavigate();
  const talkToButler = useTalkToButler();
  const { skillName } = useParams();
  const { basePath, tab } = useSkillsPlace();
  const skills = useSkillList();
  const { assistants, isLoading } = useAssistantList();
  const skill = skills.data?.find(({ name }) => name === skillName);
  const Frame = basePath === '/skills' ? Page : SettingsPageWrapper;

  function renderBody() {
    if (skills.isLoading || isLoading) return <LoadingState />;
    if (!skills.data) {
      return (
        <FailedState
          title={t('settings.skillsHub.fetchError')}
          error={skills.error}
          onRetry={() => void skills.mutate()}
        />
      );
    }
    if (!skill) return <EmptyState text={t('settings.skillsHub.detailNotFound')} />;
    const prompt = t('settings.skillsHub.editViaChat.defaultPrompt', { skillName });
    return (
      <>
        <SkillSummary skill={skill} />
        <SkillUsers skillName={skill.name} assistants={assistants} />
        <Section
          title={t('settings.skillsHub.detailFilesTitle')}
          action={
            <Button onClick={() => void talkToButler({ prompt })}>
              {t('settings.skillsHub.editViaChat.buttonLabel')}
            </Button>
          }
        >
          <SkillFileBrowser key={skill.location} location={skill.location} />
        </Section>
      </>
    );
  }

  return (
    <Frame>
      <BackButton isAboveTitle onClick={() => void navigate(basePath, { state: { skillsTab: tab } })}>
        {t('settings.skillsHub.detailBackToList')}
      </BackButton>
      {renderBody()}
    </Frame>
  );
}

function SkillSummary({ skill }: { skill: SkillInfo }) {
  const { t } = useTranslation();
  return (
    <section className={parts.stack} aria-label={t('settings.skillsHub.detailInfoTitle')}>
      <div className={styles.heading}>
        <LetterAvatar name={skill.name} tone={getSkillAvatarTone(skill.name)} />
        <h1>{getSkillDisplayName(skill.name, t)}</h1>
        <Badge>{t(BADGE_KEYS[getSkillGroup(skill) ?? 'official'])}</Badge>
      </div>
      <p className={styles.about}>
        <bdi>{getSkillDisplayDescription(skill, t) || t('settings.skillsHub.detailNoDescription')}</bdi>
      </p>
    </section>
  );
}
