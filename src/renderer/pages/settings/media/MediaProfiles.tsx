import { Clapperboard, Image, Import, Pencil, Plus, Trash2 } from 'lucide-react';
import { useState } from 'react';
import { useTranslation } from 'react-i18next';
import { ipcBridge } from '../../../../common/api/ipc-bridge.ts';
import type { MediaKind, MediaProfile } from '../../../../common/records/media.ts';
import { confirmDelete, toastFailure } from '../../../base/forms/feedback.ts';
import { Status } from '../../../base/forms/Status.tsx';
import { Button, Switch, toast } from '../../../base/kit/index.ts';
import { isDesktopApp } from '../../../base/platform/platform.ts';
import { unwrapBridgeResult } from '../../../base/transport/bridge-result.ts';
import { EllipsisText } from '../../../base/widgets/EllipsisText.tsx';
import { IconButton } from '../../../base/widgets/IconButton.tsx';
import { EmptyState, FailedState, Skeleton } from '../../../base/widgets/states.tsx';
import { useMediaProfiles } from '../../../state/media/profiles.ts';
import card from '../models/ProviderCard.module.css';
import styles from './media.module.css';
import { ProfileDialog } from './ProfileDialog.tsx';

/** The image or the video models. */
export function MediaProfiles({ kind }: { kind: MediaKind }) {
  const { t } = useTranslation();
  const { data, error, mutate } = useMediaProfiles();
  const [editing, setEditing] = useState<{ profile?: MediaProfile }>();
  const profiles = data?.filter((profile) => profile.kind === kind);
  const icon = kind === 'video' ? Clapperboard : Image;
  const { saveProfile, removeProfile, importProfiles } = ipcBridge.mediaStudio;
  const reload = () => mutate();

  async function importModels(): Promise<void> {
    const added = unwrapBridgeResult(await importProfiles.invoke({}));
    if (added.length > 0) toast.success(t('settings.media.imported'));
    else toast.info(t('settings.media.nothingToImport'));
    await reload();
  }

  function switchProfile(profile: MediaProfile, enabled: boolean): void {
    saveProfile
      .invoke({ ...profile, enabled, apiKey: '' })
      .then(unwrapBridgeResult)
      .then(reload, toastFailure());
  }

  function askToDelete({ id, name }: MediaProfile): void {
    const remove = () => removeProfile.invoke({ id }).then(unwrapBridgeResult).then(reload);
    confirmDelete({ name, question: t('settings.media.removeConfirm'), remove });
  }

  if (!isDesktopApp()) return <EmptyState icon={icon} text={t('settings.media.desktopOnly')} />;
  // A list that is only out of date stays, with the dialog in which somebody may be typing.
  if (!profiles) return error ? <FailedState error={error} onRetry={reload} /> : <Skeleton rows={4} />;

  const buttons = (
    <div className={styles.line}>
      {kind === 'image' && (
        <Button icon={<Import size={16} />} onClick={() => importModels().catch(toastFailure())}>
          {t('settings.media.import')}
        </Button>
      )}
      <Button type="primary" icon={<Plus size={16} />} onClick={() => setEditing({})}>
        {t('settings.media.add')}
      </Button>
    </div>
  );

  return (
    <>
      {profiles.length === 0 ? (
        <EmptyState icon={icon} text={t('settings.media.providerHint')}>
          {buttons}
        </EmptyState>
      ) : (
        <div className={styles.list}>
          {profiles.map((profile) => (
            <section key={profile.id} className={card.card} aria-label={profile.name}>
              <div className={card.header}>
                <div className={card.heading}>
                  <h2 className={card.name}>
                    <EllipsisText>{profile.name}</EllipsisText>
                  </h2>
                  <EllipsisText
                    className={card.facts}
                  >{`${profile.model} · ${new URL(profile.baseUrl).host}`}</EllipsisText>
                </div>
                <Status tone={profile.hasKey ? 'success' : 'warning'}>
                  {t(profile.hasKey ? 'settings.media.configured' : 'settings.media.missingKey')}
                </Status>
                <div className={card.actions}>
                  <IconButton icon={Pencil} label={t('settings.media.edit')} onClick={() => setEditing({ profile })} />
                  <IconButton
                    icon={Trash2}
                    label={t('settings.media.remove')}
                    isDanger
                    onClick={() => askToDelete(profile)}
                  />
                  <span className={card.switch}>
                    <Switch
                      aria-label={t('settings.media.enabled')}
                      checked={profile.enabled}
                      onChange={(enabled) => switchProfile(profile, enabled)}
                    />
                  </span>
                </div>
              </div>
            </section>
          ))}
          {buttons}
        </div>
      )}
      {editing && (
        <ProfileDialog kind={kind} profile={editing.profile} onSaved={reload} onClosed={() => setEditing(undefined)} />
      )}
    </>
  );
}
