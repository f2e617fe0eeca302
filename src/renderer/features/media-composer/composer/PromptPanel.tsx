import { AtSign, Images, Plus, Settings, Upload, WandSparkles } from 'lucide-react';
import { useRef, useState } from 'react';
import { useTranslation } from 'react-i18next';
import { useNavigate } from 'react-router';
import type { MediaKind, MediaProfile, MediaRequest } from '../../../../common/records/media.ts';
import { useAuth } from '../../../base/auth/AuthProvider.tsx';
import { Button, toast } from '../../../base/kit/index.ts';
import { MenuDivider, MenuItem } from '../../../base/menus/menu.tsx';
import { Popup } from '../../../base/menus/Popup.tsx';
import { RuntimeSelectorPill } from '../../../base/menus/RuntimeSelectorPill.tsx';
import { isDesktopApp } from '../../../base/platform/platform.ts';
import { getErrorMessage } from '../../../base/values/error-message.ts';
import { IconButton } from '../../../base/widgets/IconButton.tsx';
import { isForConversation, useEventBusListener } from '../../../state/events/event-bus.ts';
import { hasMediaStudio, mediaSettingsPath, useMediaProfiles } from '../../../state/media/profiles.ts';
import { SkillPicker } from '../../../state/skills/SkillPicker.tsx';
import { UploadProgressList } from '../../../state/uploads/UploadProgressList.tsx';
import { useIsUploading } from '../../../state/uploads/upload-tracker.ts';
import { useDeviceUpload } from '../../../state/uploads/use-device-upload.tsx';
import { useFileIntake } from '../../../state/uploads/use-file-intake.ts';
import { createFileSelector } from '../../composer/attachments.ts';
import { ComposerPanel, SendButton } from '../../composer/ComposerPanel.tsx';
import { buildMediaRequest, changeMediaDraft, changeMediaOptions, useMediaDraft, useMediaOptions } from '../draft.ts';
import { useIsOrdering } from '../order.ts';
import { AssetLibrary } from './AssetLibrary.tsx';
import styles from './composer.module.css';
import { OptionsMenu } from './OptionsMenu.tsx';
import { describeMediaFailure, optimizeDraft } from './optimize.ts';
import { PriceNote } from './PriceNote.tsx';
import { PromptText } from './PromptText.tsx';
import { addReferences, importReferences, nameReferences, takesReference } from './references.ts';

interface Props {
  kind: MediaKind;
  draftKey: string;
  onGenerate(request: MediaRequest): Promise<unknown>;
}

export function PromptPanel({ kind, draftKey, onGenerate }: Props) {
  const { t } = useTranslation();
  const text = useRef<HTMLTextAreaElement>(null);
  const navigate = useNavigate();
  const { commercial } = useAuth();
  const draft = useMediaDraft(draftKey);
  const options = useMediaOptions(kind);
  const { data, error } = useMediaProfiles();
  const [ownWork, setWork] = useState<'generating' | 'optimizing'>();
  // Shows the work also to who has left the conversation and returned.
  const work = useIsOrdering(draftKey) ? 'generating' : ownWork;
  const [isLibraryOpen, setLibraryOpen] = useState(false);
  const isUploading = useIsUploading('sendbox', draftKey);
  const [mentionIndex, setMentionIndex] = useState<number>();

  const profiles = data?.filter((each) => each.kind === kind && each.enabled && each.hasKey) ?? [];
  const profile = profiles.find(({ id }) => id === options.profileId) ?? profiles[0];
  const hasUnfitReference = profile && !draft.files.every((path) => takesReference(profile, path));
  const hasPrompt = draft.prompt.trim() !== '';
  const canGenerate = profile && hasPrompt && !hasUnfitReference && !isUploading;

  const attach = (paths: string[]) => void importReferences(paths).then((copies) => addReferences(draftKey, copies));
  const attachUploads = (files: { path: string }[]) => attach(files.map(({ path }) => path));
  const intakeProps = useFileIntake(draftKey, attachUploads);
  const { openDevicePicker, hiddenFileInput } = useDeviceUpload(draftKey, attachUploads);
  const pickFiles = isDesktopApp() ? createFileSelector(attach).openFileSelector : openDevicePicker;
  function openMentions(): void {
    text.current?.focus();
    setMentionIndex(0);
  }

  useEventBusListener('sendbox.focus', (id) => isForConversation(id, draftKey) && text.current?.focus());
  const configure = () => navigate(mediaSettingsPath(kind));

  async function generate(): Promise<void> {
    if (isUploading) toast.info(t('common.fileAttach.uploading'));
    if (!canGenerate || work) return;
    setWork('generating');
    try {
      await onGenerate(buildMediaRequest(profile, draft, options));
    } catch (failure) {
      toast.error(describeMediaFailure(failure));
    }
    setWork(undefined);
  }

  async function optimize(): Promise<void> {
    if (!profile || work) return;
    setWork('optimizing');
    await optimizeDraft(draftKey, profile, () => text.current);
    setWork(undefined);
  }

  const obstacle =
    (!hasMediaStudio() && t('settings.media.desktopOnly')) ||
    (error && getErrorMessage(error)) ||
    (hasUnfitReference && t('settings.media.referenceUnavailable'));

  return (
    <div className={styles.card} data-testid="media-composer">
      <ComposerPanel {...intakeProps}>
        <PromptText
          ref={text}
          kind={kind}
          draftKey={draftKey}
          activeIndex={mentionIndex}
          setActiveIndex={setMentionIndex}
          isReadOnly={work === 'generating'}
          onSubmit={generate}
        />
        <UploadProgressList source="sendbox" conversationId={draftKey} />
        <div className={styles.row}>
          <Popup
            label={t('settings.media.references')}
            renderTrigger={(trigger) => (
              <IconButton
                {...trigger}
                icon={Plus}
                label={t('settings.media.references')}
                disabled={!hasMediaStudio()}
              />
            )}
          >
            {(closing) => (
              <>
                <MenuItem icon={Upload} onClick={closing(pickFiles)}>
                  {t('settings.media.uploadImages')}
                </MenuItem>
                <MenuItem icon={Images} onClick={closing(() => setLibraryOpen(true))}>
                  {t('settings.media.assetLibrary')}
                </MenuItem>
              </>
            )}
          </Popup>
          <IconButton
            icon={AtSign}
            label={t('settings.media.referenceAssets')}
            disabled={!hasMediaStudio() || work === 'generating'}
            onClick={openMentions}
          />
          {profile && <OptionsMenu profile={profile} />}
          <span className={styles.space} />
          {profile && (
            <ProfileMenu profiles={profiles} current={profile} onConfigure={commercial ? undefined : configure} />
          )}
          {data && !profile && (
            <Button type="link" className={styles.configure} onClick={configure}>
              {t(commercial ? 'settings.media.modelsUnavailable' : 'settings.media.configure')}
            </Button>
          )}
          <SendButton
            label={t(`settings.media.${kind}`)}
            isBusy={work === 'generating'}
            disabled={!canGenerate}
            onClick={generate}
          />
        </div>
      </ComposerPanel>
      <div className={styles.footer}>
        <SkillPicker value={draft.skillNames} onChange={(skillNames) => changeMediaDraft(draftKey, { skillNames })} />
        <Button
          type="text"
          size="small"
          title={t(work === 'optimizing' ? 'settings.media.optimizing' : 'settings.media.optimize')}
          icon={<WandSparkles size={14} />}
          loading={work === 'optimizing'}
          disabled={!profile || !hasPrompt || work === 'generating'}
          onClick={optimize}
        >
          {t('settings.media.optimizeAction')}
        </Button>
      </div>
      {obstacle && (
        <p className={styles.note} role="alert">
          {obstacle}
        </p>
      )}
      {!obstacle && nameReferences(draft.files).size > 0 && (
        <p className={styles.note}>{t('settings.media.referencePromptHint')}</p>
      )}
      {!obstacle && draft.skillNames.length > 0 && (
        <p className={styles.note}>{t('settings.media.skillGenerationHint')}</p>
      )}
      {commercial && profile && hasPrompt && <PriceNote request={buildMediaRequest(profile, draft, options)} />}
      {hiddenFileInput}
      {isLibraryOpen && (
        <AssetLibrary onPick={(paths) => addReferences(draftKey, paths)} onClosed={() => setLibraryOpen(false)} />
      )}
    </div>
  );
}

function ProfileMenu(props: { profiles: MediaProfile[]; current: MediaProfile; onConfigure?(): void }) {
  const { t } = useTranslation();
  const { profiles, current, onConfigure } = props;
  return (
    <Popup
      label={t('settings.media.chooseModel')}
      align="end"
      renderTrigger={(trigger) => <RuntimeSelectorPill {...trigger} label={current.name} />}
    >
      {(closing) => (
        <>
          {profiles.map(({ id, kind, name }) => (
            <MenuItem
              key={id}
              isChecked={id === current.id}
              onClick={closing(() => changeMediaOptions(kind, { profileId: id }))}
            >
              {name}
            </MenuItem>
          ))}
          {onConfigure && (
            <>
              <MenuDivider />
              <MenuItem icon={Settings} onClick={closing(onConfigure)}>
                {t('settings.media.configure')}
              </MenuItem>
            </>
          )}
        </>
      )}
    </Popup>
  );
}
