import { useTranslation } from 'react-i18next';
import { useLocation, useNavigate } from 'react-router';
import { isDesktopApp } from '../../base/platform/platform.ts';
import { LazyBoundary, lazyView } from '../../base/react/lazy-view.ts';
import { Page } from '../../base/widgets/Page.tsx';
import { LoadingState } from '../../base/widgets/states.tsx';
import { SettingsPageHeader } from '../../features/settings-frame/SettingsPageHeader.tsx';
import { SkillsHubSettings } from './SkillsHubSettings.tsx';

const SkillMarketTab = lazyView(() => import('./market/SkillMarketTab.tsx'), 'SkillMarketTab');
const ConnectorsTab = lazyView(() => import('./connectors/ConnectorsTab.tsx'), 'ConnectorsTab');

const PATHS = { mine: '/skills', market: '/skills/market', connectors: '/skills/connectors' };
// The host serves the market, and a browser cannot reach the host.
const TABS = (['mine', 'market', 'connectors'] as const).filter((key) => key !== 'market' || isDesktopApp());

export function SkillCenterPage() {
  const { t } = useTranslation();
  const navigate = useNavigate();
  const { pathname } = useLocation();
  const tab = TABS.find((key) => PATHS[key] === pathname) ?? 'mine';
  return (
    <Page>
      <SettingsPageHeader
        title={t('settings.skillCenter.title')}
        tabs={TABS.map((key) => ({ key, label: t(`settings.skillCenter.${key}`) }))}
        activeTab={tab}
        onTabChange={(key) => void navigate(PATHS[key])}
      />
      <LazyBoundary fallback={<LoadingState />}>
        {tab === 'mine' && <SkillsHubSettings withWrapper={false} />}
        {tab === 'market' && <SkillMarketTab />}
        {tab === 'connectors' && <ConnectorsTab />}
      </LazyBoundary>
    </Page>
  );
}
