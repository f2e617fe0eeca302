import { clsx } from 'clsx';
import { Download, Ellipsis, Eye, Paperclip } from 'lucide-react';
import { useState } from 'react';
import { useTranslation } from 'react-i18next';
import { Dropdown } from '../../../base/kit/Dropdown.ts';
import { Button } from '../../../base/kit/index.ts';
import { MenuItem } from '../../../base/menus/menu.tsx';
import { Popup } from '../../../base/menus/Popup.tsx';
import { RuntimeSelectorPill } from '../../../base/menus/RuntimeSelectorPill.tsx';
import { globalNavigate } from '../../../base/navigation/navigation.ts';
import { isDesktopApp } from '../../../base/platform/platform.ts';
import { IconButton } from '../../../base/widgets/IconButton.tsx';
import { KestModal } from '../../../base/widgets/KestModal.tsx';
import { appendFileToSendBox } from '../../../state/events/event-bus.ts';
import { useHasPreview } from '../../../state/preview-tabs/store.ts';
import card from '../parts/card.module.css';
import { Note } from '../parts/marks.tsx';
import { DeliverableFileCard } from './DeliverableFileCard.tsx';
import styles from './deliverable.module.css';
import { RevisionRequestForm } from './RevisionRequestForm.tsx';
import { useDeliverableActions } from './use-actions.ts';
import { toVersionRef, type VersionOfArtifact } from './use-version-content.ts';
import { VersionComparison } from './VersionComparison.tsx';
import { ArtifactVersionPreview } from './VersionPreview.tsx';
import { getMediaKind, listVersionOptions, pickVersion } from './versions.ts';

const DIALOG = {
  variant: 'standard',
  size: 'large',
  footer: null,
  unmountOnExit: true,
  style: { height: 'auto' },
} as const;

export function DeliveredVersion({ onChoose, ...target }: VersionOfArtifact & { onChoose(versionId: string): void }) {
  const { t } = useTranslation(undefined, { keyPrefix: 'conversation.taskSurface' });
  const { t: tGlobal } = useTranslation();
  const { artifact, version } = target;
  const { title, versions, adopted_version_id } = artifact.payload;
  const { isBusy, failure, viewDetails, download, openInSystem, adopt } = useDeliverableActions(target);
  const hasPreview = useHasPreview();
  const [dialog, setDialog] = useState<{ kind: 'compare' | 'modify'; versionId: string }>();
  const open = (kind: 'compare' | 'modify') => setDialog({ kind, versionId: version.version_id });
  const close = () => setDialog(undefined);
  // The card goes on to the next version as it arrives, but what is being written is about this one.
  const opened = { artifact, version: (dialog && pickVersion(artifact.payload, dialog.versionId)) ?? version };
  const mediaKind = getMediaKind(version);
  const hasSeveral = versions.length > 1;
  const options = listVersionOptions(artifact.payload, tGlobal);
  const isReady = version.state === 'ready';
  const disabled = isBusy || !isReady;

  const fitsCanvas = isDesktopApp() && /^(image|text)\//.test(version.mime_type);

  function openInCanvas(): void {
    const artifactReference = { ...toVersionRef(target), expected_revision: artifact.payload.revision };
    globalNavigate('/canvas', { state: { artifactReference } });
  }

  const entries = [
    isDesktopApp() && {
      key: 'open-system',
      label: tGlobal('preview.openInSystemApp'),
      disabled,
      onClick: openInSystem,
    },
    version.version_id !== adopted_version_id && { key: 'adopt', label: t('adopt'), disabled, onClick: adopt },
    hasSeveral && { key: 'compare', label: t('compare'), onClick: () => open('compare') },
    mediaKind !== 'image' && { key: 'modify', label: t('modify'), disabled, onClick: () => open('modify') },
    fitsCanvas && { key: 'canvas', label: t('openCanvas'), disabled, onClick: openInCanvas },
  ];
  const moreMenu = (
    <Dropdown trigger={['click']} placement="bottomRight" menu={{ items: entries.filter((entry) => entry !== false) }}>
      <IconButton icon={Ellipsis} label={tGlobal('common.more')} disabled={isBusy} />
    </Dropdown>
  );

  return (
    <>
      {mediaKind ? (
        <ArtifactVersionPreview {...target} />
      ) : (
        <DeliverableFileCard
          title={title}
          fileName={version.file_name}
          status={isReady ? undefined : t(`states.${version.state}`)}
          onOpen={hasPreview && !disabled ? viewDetails : undefined}
        >
          {hasPreview && <IconButton icon={Eye} label={t('viewDetails')} disabled={disabled} onClick={viewDetails} />}
          <IconButton icon={Download} label={t('download')} disabled={disabled} onClick={download} />
          {moreMenu}
        </DeliverableFileCard>
      )}
      {(hasSeveral || mediaKind) && (
        <div className={clsx(card.actions, mediaKind && styles.media)}>
          {hasSeveral && (
            <Popup
              label={t('selectVersion', { title })}
              renderTrigger={(trigger) => (
                <RuntimeSelectorPill
                  {...trigger}
                  title={t('selectVersion', { title })}
                  label={options.find(({ value }) => value === version.version_id)?.label}
                />
              )}
            >
              {(closing) =>
                options.map(({ value, label }) => (
                  <MenuItem
                    key={value}
                    isChecked={value === version.version_id}
                    onClick={closing(() => onChoose(value))}
                  >
                    {label}
                  </MenuItem>
                ))
              }
            </Popup>
          )}
          {mediaKind && (
            <Button type="text" icon={<Download size={16} />} disabled={disabled} onClick={download}>
              {t('download')}
            </Button>
          )}
          {mediaKind === 'image' && (
            <Button
              type="text"
              icon={<Paperclip size={16} />}
              disabled={disabled}
              onClick={() => appendFileToSendBox(version.file_path, artifact.conversation_id)}
            >
              {t('reference')}
            </Button>
          )}
          {mediaKind && moreMenu}
        </div>
      )}
      {failure && <Note tone="error">{t(failure)}</Note>}
      <KestModal {...DIALOG} visible={dialog?.kind === 'compare'} title={t('compareTitle', { title })} onCancel={close}>
        <VersionComparison {...opened} />
      </KestModal>
      <KestModal {...DIALOG} visible={dialog?.kind === 'modify'} title={t('modify')} onCancel={close}>
        <RevisionRequestForm {...opened} onSent={close} />
      </KestModal>
    </>
  );
}
