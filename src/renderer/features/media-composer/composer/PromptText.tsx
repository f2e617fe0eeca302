import { FileAudio, FileVideo, X } from 'lucide-react';
import { type KeyboardEvent, type RefObject, useId } from 'react';
import { useTranslation } from 'react-i18next';
import type { MediaKind } from '../../../../common/records/media.ts';
import { isSendKey } from '../../../base/viewport/send-key.ts';
import { IconButton } from '../../../base/widgets/IconButton.tsx';
import { ComposerMenuOption, ComposerMenuPanel } from '../../composer/ComposerMenuPanel.tsx';
import { ComposerTextArea } from '../../composer/ComposerPanel.tsx';
import { editText } from '../../composer/edit-text.ts';
import { changeMediaDraft, useMediaDraft } from '../draft.ts';
import styles from './composer.module.css';
import { getReferenceKind, nameReferences, toFileAddress } from './references.ts';

interface Props {
  kind: MediaKind;
  draftKey: string;
  isReadOnly: boolean;
  ref: RefObject<HTMLTextAreaElement | null>;
  /** In the list of pictures to mention. Absent while it is closed. */
  activeIndex?: number;
  setActiveIndex(index?: number): void;
  onSubmit(): void;
}

/** The references and the prompt, in which "@" mentions one of them. */
export function PromptText({ ref: text, kind, draftKey, activeIndex, setActiveIndex, isReadOnly, onSubmit }: Props) {
  const { t } = useTranslation();
  const { prompt, files } = useMediaDraft(draftKey);
  const listId = useId();
  const names = nameReferences(files);
  const mentions = [...names];

  function mention(name: string): void {
    if (!text.current) return;
    const caret = text.current.selectionEnd;
    const head = `${prompt.slice(0, caret).replace(/@$/, '')}@${name} `;
    editText(text.current, { text: head + prompt.slice(caret), caret: head.length }, (next) =>
      changeMediaDraft(draftKey, { prompt: next }),
    );
    setActiveIndex(undefined);
  }

  function handleKey(event: KeyboardEvent): void {
    const { key } = event;
    const [, activeName] = mentions[activeIndex ?? -1] ?? [];
    if (activeIndex !== undefined && key === 'Escape') setActiveIndex(undefined);
    else if (activeName && (key === 'Enter' || key === 'Tab')) mention(activeName);
    else if (activeName && (key === 'ArrowDown' || key === 'ArrowUp')) {
      setActiveIndex(((activeIndex ?? 0) + (key === 'ArrowDown' ? 1 : mentions.length - 1)) % mentions.length);
    } else if (isSendKey(event)) onSubmit();
    else return;
    event.preventDefault();
  }

  return (
    <>
      {files.length > 0 && (
        <ul className={styles.references} aria-label={t('settings.media.references')}>
          {files.map((path) => {
            const name = names.get(path);
            const Icon = getReferenceKind(path) === 'video' ? FileVideo : FileAudio;
            return (
              <li key={path}>
                {name ? (
                  <button
                    type="button"
                    className={styles.named}
                    title={t('settings.media.referencePromptHint')}
                    onClick={() => mention(name)}
                  >
                    <img src={toFileAddress(path)} alt="" />
                    {name}
                  </button>
                ) : (
                  <Icon size={20} aria-label={t('settings.media.reference')} />
                )}
                <IconButton
                  icon={X}
                  size="small"
                  label={`${t('common.remove')} ${name ?? ''}`}
                  onClick={() => changeMediaDraft(draftKey, { files: files.filter((file) => file !== path) })}
                />
              </li>
            );
          })}
        </ul>
      )}
      <ComposerTextArea
        ref={text}
        autoFocus
        minRows={2}
        className={styles.text}
        data-testid="media-prompt"
        aria-label={t(`settings.media.${kind}`)}
        aria-controls={activeIndex === undefined ? undefined : listId}
        placeholder={t(`settings.media.${kind}Prompt`)}
        readOnly={isReadOnly}
        value={prompt}
        onKeyDown={handleKey}
        onBlur={() => setActiveIndex(undefined)}
        onChange={({ target: { value, selectionEnd } }) => {
          changeMediaDraft(draftKey, { prompt: value });
          setActiveIndex(value[selectionEnd - 1] === '@' ? 0 : undefined);
        }}
      />
      {activeIndex !== undefined && (
        <div className={styles.mentions}>
          <ComposerMenuPanel
            id={listId}
            label={t('settings.media.references')}
            activeIndex={activeIndex}
            itemCount={mentions.length}
          >
            {mentions.length === 0 && <p className={styles.note}>{t('settings.media.uploadBeforeReference')}</p>}
            {mentions.map(([path, name], index) => (
              <ComposerMenuOption
                key={path}
                className={styles.mention}
                isActive={index === activeIndex}
                onHover={() => setActiveIndex(index)}
                onClick={() => mention(name)}
              >
                <img src={toFileAddress(path)} alt="" />
                {name}
              </ComposerMenuOption>
            ))}
          </ComposerMenuPanel>
        </div>
      )}
    </>
  );
}
