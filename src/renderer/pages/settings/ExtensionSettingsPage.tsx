import { useTranslation } from 'react-i18next';
import { useParams } from 'react-router';
import { resolveAssetUrl } from '../../base/platform/asset-url.ts';
import { EmptyState, FailedState, LoadingState } from '../../base/widgets/states.tsx';
import { useExtensionSettingsTabs } from '../../features/settings-frame/extension-tabs.ts';
import { SettingsPageWrapper } from '../../features/settings-frame/SettingsPageWrapper.tsx';

const FRAME_STYLE = { inlineSize: '100%', blockSize: '75dvh', border: 0 };

/** An extension's own page. It gets no origin, so it cannot act in the name of this window. */
export function ExtensionSettingsPage() {
  const { t } = useTranslation();
  const { tabId } = useParams();
  const { data, error, mutate } = useExtensionSettingsTabs();
  if (!data) return error ? <FailedState error={error} onRetry={mutate} /> : <LoadingState />;
  const tab = data.find(({ id }) => id === tabId);
  if (!tab) return <EmptyState text={t('common.pageUnavailable')} />;
  return (
    <SettingsPageWrapper title={tab.label}>
      <iframe
        title={tab.label}
        src={resolveAssetUrl(tab.url)}
        sandbox="allow-scripts allow-forms"
        style={FRAME_STYLE}
      />
    </SettingsPageWrapper>
  );
}
