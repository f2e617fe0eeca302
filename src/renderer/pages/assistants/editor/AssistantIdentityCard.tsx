/*
 * Draws an assistant's avatar, name and description and writes each edit straight into the shared
 * form through change, keeping no state of its own. An avatar takes two form fields: the value to
 * be saved and, for a picture picked from disk, a preview that is drawn in its place. The two have
 * to be changed together, or the card would show a different avatar from the one that is saved.
 */
import { useTranslation } from 'react-i18next';
import { ipcBridge } from '../../../../common/api/ipc-bridge.ts';
import type { Assistant } from '../../../../common/records/assistant.ts';
import { focusFirstField } from '../../../base/keyboard/focus.ts';
import { Button, Input } from '../../../base/kit/index.ts';
import { AssistantAvatar } from '../../../state/assistants/AssistantAvatar.tsx';
import { localizedName } from '../list/texts.ts';
import { AvatarEmojiPicker, type BuiltinAvatar } from './AvatarEmojiPicker.tsx';
import styles from './editor.module.css';
import { EditorFieldRow, EditorSectionCard } from './frame.tsx';
import type { AssistantEditorModel } from './use-assistant-editor.ts';

const IMAGE_EXTENSIONS = ['png', 'jpg', 'jpeg', 'webp', 'gif', 'svg'];

/**
 * Takes only built-in assistants whose avatar is a path below /api/assistants/. One whose avatar
 * is an emoji such as '🤖' fails the prefix test and is left out, as is one without an avatar. The
 * avatar itself serves as src, so choosing a picture writes the same string into the form, and the
 * picker can recognise the current one by comparing strings.
 */
export function listBuiltinAvatars(assistants: readonly Assistant[], localeKey: string): BuiltinAvatar[] {
  return assistants.flatMap((assistant) => {
    const { id, source, avatar } = assistant;
    if (source !== 'builtin' || !avatar?.startsWith('/api/assistants/')) return [];
    return { id, label: localizedName(assistant, localeKey), src: avatar };
  });
}

interface AssistantIdentityCardProps {
  editor: AssistantEditorModel;
  builtinAvatarOptions: BuiltinAvatar[];
}

export function AssistantIdentityCard({ editor, builtinAvatarOptions }: AssistantIdentityCardProps) {
  const { t } = useTranslation();
  const { form, change } = editor;
  // Locks the avatar and the name of a generated assistant; the description can still be edited.
  const isLocked = editor.activeAssistant?.source === 'generated';
  // The preview wins over the stored value. That is why choosing an emoji or a built-in picture
  // also clears the preview: otherwise the picture picked earlier would stay on screen.
  const avatar = <AssistantAvatar assistant={{ avatar: form.editAvatarPreview ?? form.editAvatar }} size={42} />;

  async function pickImage(): Promise<void> {
    try {
      const filters = [{ name: t('settings.assistantAvatarImageFiles'), extensions: IMAGE_EXTENSIONS }];
      // Whether the dialog returns nothing or an empty list, path ends up undefined and the form
      // is left alone.
      const [path] = (await ipcBridge.dialog.showOpen.invoke({ properties: ['openFile'], filters })) ?? [];
      if (!path) return;
      // Read before the form is touched, so a picture that cannot be read never becomes the
      // avatar: the error is logged and the former avatar stays.
      const preview = await ipcBridge.fs.getImageBase64.invoke({ path });
      // An empty preview is turned into undefined because the ?? above would otherwise accept the
      // empty string and never fall back to editAvatar.
      change({ editAvatar: path, editAvatarPreview: preview || undefined });
    } catch (error) {
      console.error('Failed to pick assistant avatar image:', error);
    }
  }

  // The first field takes the focus only for a new assistant; opening an existing one leaves the
  // focus where it was.
  return (
    <EditorSectionCard title={t('settings.assistantIdentitySection')} legend="now">
      <div className={styles.identity}>
        <div className={styles.avatar}>
          {isLocked ? (
            avatar
          ) : (
            <>
              <AvatarEmojiPicker
                value={form.editAvatar}
                builtinAvatars={builtinAvatarOptions}
                onChange={(editAvatar) => change({ editAvatar, editAvatarPreview: undefined })}
              >
                {avatar}
              </AvatarEmojiPicker>
              <Button size="small" onClick={pickImage}>
                {t('settings.assistantAvatarUploadImage')}
              </Button>
            </>
          )}
        </div>
        <div ref={editor.activeAssistant ? undefined : focusFirstField} className={styles.fields}>
          <EditorFieldRow label={t('settings.assistantName')} required>
            {(id) => (
              <Input
                id={id}
                aria-required
                value={form.editName}
                disabled={isLocked}
                placeholder={t('settings.agentNamePlaceholder')}
                onChange={({ target }) => change({ editName: target.value })}
              />
            )}
          </EditorFieldRow>
          <EditorFieldRow label={t('settings.assistantDescription')}>
            {(id) => (
              <Input
                id={id}
                value={form.editDescription}
                placeholder={t('settings.assistantDescriptionPlaceholder')}
                onChange={({ target }) => change({ editDescription: target.value })}
              />
            )}
          </EditorFieldRow>
        </div>
      </div>
    </EditorSectionCard>
  );
}
