import { useEffect, useState } from 'react';
import { useTranslation } from 'react-i18next';
import { useLocation, useNavigate } from 'react-router';
import type { SkillInfo } from '../../../common/records/skill.ts';
import { Button } from '../../base/kit/index.ts';
import { isOpen } from '../../base/navigation/navigation.ts';
import { useIsMobile } from '../../base/viewport/layout-context.ts';
import { KestSearchInput } from '../../base/widgets/KestSearchInput.tsx';
import { FailedState, Skeleton } from '../../base/widgets/states.tsx';
import { SettingsPageHeader } from '../../features/settings-frame/SettingsPageHeader.tsx';
import { SettingsPageWrapper } from '../../features/settings-frame/SettingsPageWrapper.tsx';
import { TalkToButlerButton } from '../../features/settings-frame/TalkToButlerButton.tsx';
import { useSkillList } from '../../state/skills/available-skills.ts';
import { CustomSkills } from './hub/CustomSkills.tsx';
import styles from './hub/hub.module.css';
import { ImportHistory } from './hub/ImportHistory.tsx';
import { importChosenSkills } from './hub/import-skills.tsx';
import { OfficialSkills } from './hub/OfficialSkills.tsx';
import { toastFetchFailure } from './hub/operations.tsx';
import { type SkillsTab, useSkillsPlace } from './parts/place.ts';
import { getSkillGroup } from './parts/skill-rules.ts';

const HIGHLIGHT_MS = 2_000;

/** Without the wrapper it is a tab of the skill center. */
export function SkillsHubSettings({ withWrapper = true }: { withWrapper?: boolean }) {
  const { pathname, search } = useLocation();
  const isHistory =
    pathname.endsWith('/skills/import-history') || new URLSearchParams(search).get('view') === 'import-history';
  const view = isHistory ? <ImportHistory /> : <SkillLists isPage={withWrapper} />;
  return withWrapper ? (
    <SettingsPageWrapper>{view}</SettingsPageWrapper>
  ) : (
    <div className={styles.embedded}>{view}</div>
  );
}

function SkillLists({ isPage }: { isPage: boolean }) {
  const { t } = useTranslation();
  const navigate = useNavigate();
  const place = useSkillsPlace();
  const isMobile = useIsMobile();
  const { data: skills, error, mutate } = useSkillList({ onError: toastFetchFailure, shouldRetryOnError: false });
  const [tab, setTab] = useState(place.tab);
  const [search, setSearch] = useState('');
  const highlighted = useHighlight(skills, setTab);
  const own = skills?.filter((skill) => getSkillGroup(skill) === 'custom');
  const others = skills?.filter((skill) => (getSkillGroup(skill) ?? 'custom') !== 'custom');

  const listProps = {
    search,
    highlighted,
    onOpen: (name: string) =>
      void navigate(`${place.basePath}/detail/${encodeURIComponent(name)}`, { state: { skillsTab: tab } }),
  };
  const actions = (
    <>
      {!isMobile && (
        <KestSearchInput
          className={styles.search}
          value={search}
          onChange={setSearch}
          placeholder={t('settings.skillsHub.searchPlaceholder')}
        />
      )}
      <Button onClick={() => void navigate(`${place.basePath}/import-history`)}>
        {t('settings.skillsHub.importHistoryTitle')}
      </Button>
      <TalkToButlerButton
        label={t('settings.skillsHub.addSkill')}
        chatLabel={t('settings.talkToButler.addViaChat')}
        prompt={t('settings.talkToButler.prompt.addSkill')}
        manualLabel={t('settings.skillsHub.manualImport')}
        onManual={() => void importChosenSkills(() => setSearch(''))}
      />
    </>
  );

  return (
    <>
      <SettingsPageHeader<SkillsTab>
        title={t(isPage ? 'settings.skills' : 'settings.skillCenter.mine')}
        description={isPage ? t('settings.skillsHub.description') : undefined}
        sticky={isPage}
        actions={actions}
        tabs={[
          { key: 'custom', label: t('settings.skillsHub.tabCustom'), count: own?.length },
          { key: 'official', label: t('settings.skillsHub.tabOfficial'), count: others?.length },
        ]}
        activeTab={tab}
        onTabChange={setTab}
      />
      {tab === 'custom' && own && <CustomSkills skills={own} {...listProps} />}
      {tab === 'official' && others && <OfficialSkills skills={others} {...listProps} />}
      {!skills && error === undefined && <Skeleton />}
      {!skills && error !== undefined && (
        <FailedState title={t('settings.skillsHub.fetchError')} error={error} onRetry={() => void mutate()} />
      )}
    </>
  );
}

/** The name of the skill that the address asks to be shown, for a moment. */
function useHighlight(skills: readonly SkillInfo[] | undefined, showTab: (tab: SkillsTab) => void) {
  const { pathname, search, state } = useLocation();
  const navigate = useNavigate();
  const [highlighted, setHighlighted] = useState<string>();
  const wantedName = new URLSearchParams(search).get('highlight');
  const wanted = skills?.find(({ name }) => name === wantedName);

  useEffect(() => {
    if (!wanted) return;
    showTab(wanted.source === 'custom' ? 'custom' : 'official');
    setHighlighted(wanted.name);
    if (isOpen(pathname)) void navigate(pathname, { replace: true, state });
  }, [wanted, showTab, navigate, pathname, state]);

  useEffect(() => {
    if (!highlighted) return;
    const timer = setTimeout(() => setHighlighted(undefined), HIGHLIGHT_MS);
    return () => clearTimeout(timer);
  }, [highlighted]);

  return highlighted;
}
