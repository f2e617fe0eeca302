import { Images, Upload } from 'lucide-react';
import { useState } from 'react';
import { useTranslation } from 'react-i18next';
import useSWR from 'swr';
import { ipcBridge } from '../../../../common/api/ipc-bridge.ts';
import { MAX_REFERENCES } from '../../../../common/records/media.ts';
import { FormDialog } from '../../../base/forms/FormDialog.tsx';
import { Button } from '../../../base/kit/index.ts';
import { isDesktopApp } from '../../../base/platform/platform.ts';
import { unwrapBridgeResult } from '../../../base/transport/bridge-result.ts';
import { toggled } from '../../../base/values/toggled.ts';
import { EmptyState, FailedState, LoadingState } from '../../../base/widgets/states.tsx';
import { createFileSelector } from '../../composer/attachments.ts';
import styles from './composer.module.css';
import { importReferences, toFileAddress } from './references.ts';

const loadAssets = () => ipcBridge.mediaStudio.assets.invoke().then(unwrapBridgeResult);

/** The uploaded and generated pictures, to pick references from. */
export function AssetLibrary({ onPick, onClosed }: { onPick(paths: string[]): void; onClosed(): void }) {
  const { t } = useTranslation();
  const { data: assets, error, mutate } = useSWR('media.assets', loadAssets, { dedupingInterval: 0 });
  const [picked, setPicked] = useState<string[]>([]);
  const { openFileSelector } = createFileSelector((paths) => void importReferences(paths).then(() => mutate()));

  async function pick(): Promise<boolean> {
    onPick(picked);
    return true;
  }

  return (
    <FormDialog
      title={t('settings.media.assetLibrary')}
      subtitle={t('settings.media.referenceLimit')}
      saveText={t('settings.media.referenceSelected', { count: picked.length })}
      failureTitle={t('common.error')}
      canSave={picked.length > 0}
      onSave={pick}
      onClosed={onClosed}
    >
      {isDesktopApp() && (
        <Button icon={<Upload size={16} />} onClick={openFileSelector}>
          {t('settings.media.uploadImages')}
        </Button>
      )}
      {error ? <FailedState error={error} onRetry={mutate} /> : !assets && <LoadingState />}
      {assets?.length === 0 && <EmptyState icon={Images} text={t('settings.media.assetsEmpty')} />}
      <div className={styles.assets}>
        {assets?.map(({ path }, index) => (
          <button
            key={path}
            type="button"
            className={styles.asset}
            aria-label={t('preview.imageNumber', { index: index + 1 })}
            aria-pressed={picked.includes(path)}
            disabled={picked.length >= MAX_REFERENCES && !picked.includes(path)}
            onClick={() => setPicked(toggled(picked, path))}
          >
            <img src={toFileAddress(path)} alt="" loading="lazy" />
          </button>
        ))}
      </div>
    </FormDialog>
  );
}
