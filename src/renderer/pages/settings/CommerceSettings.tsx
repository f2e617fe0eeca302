import { Plus } from 'lucide-react';
import { useState } from 'react';
import { useTranslation } from 'react-i18next';
import { useSearchParams } from 'react-router';
import type { ModelProvider } from '../../../common/records/provider.ts';
import { Button } from '../../base/kit/index.ts';
import { oneOf } from '../../base/values/fields.ts';
import { SettingsPageHeader } from '../../features/settings-frame/SettingsPageHeader.tsx';
import { SettingsPageWrapper } from '../../features/settings-frame/SettingsPageWrapper.tsx';
import { useProvidersQuery } from '../../state/models/model-providers.ts';
import { MediaProfiles } from './media/MediaProfiles.tsx';
import { ProviderDialog } from './models/ProviderDialog.tsx';
import { TextModels } from './models/TextModels.tsx';

const TABS = ['text', 'image', 'video'] as const;

/** The Model page: the user's providers with their text models, and the models for pictures and videos. */
export function CommerceSettings() {
  const { t } = useTranslation();
  const { data: providers } = useProvidersQuery();
  const [query, setQuery] = useSearchParams();
  const tab = oneOf(TABS, query.get('tab')) ?? 'text';
  const [editing, setEditing] = useState<{ provider?: ModelProvider } | undefined>(query.has('add') ? {} : undefined);

  function closeDialog(): void {
    setEditing(undefined);
    if (query.has('add')) setQuery({}, { replace: true });
  }

  const addButton = (
    <Button type="primary" icon={<Plus size={16} />} onClick={() => setEditing({})}>
      {t('settings.addModel')}
    </Button>
  );

  return (
    <SettingsPageWrapper>
      <SettingsPageHeader
        title={t('settings.model')}
        description={t(tab === 'text' ? 'settings.modelDescription' : 'settings.media.modelHint')}
        actions={tab === 'text' && Boolean(providers?.length) && addButton}
        tabs={TABS.map((key) => ({ key, label: t(`settings.media.${key}Models`) }))}
        activeTab={tab}
        onTabChange={(key) => setQuery({ tab: key }, { replace: true })}
      />
      {tab === 'text' ? (
        <TextModels addButton={addButton} onEdit={(provider) => setEditing({ provider })} />
      ) : (
        <MediaProfiles key={tab} kind={tab} />
      )}
      {editing && <ProviderDialog provider={editing.provider} onClosed={closeDialog} />}
    </SettingsPageWrapper>
  );
}
