/*
 * Turns the avatar into a button that opens a dialog with two panels, built-in pictures and
 * emojis. Both panels report a choice as a plain string through the same onChange, so the caller
 * need not know which one it came from. The popup supplies closing, which wraps that callback
 * before it reaches the panels.
 */
import { type ReactNode, useState } from 'react';
import { useTranslation } from 'react-i18next';
import { Popup } from '../../../base/menus/Popup.tsx';
import { TabStrip } from '../../../features/settings-frame/SettingsPageHeader.tsx';
import { AssistantAvatar } from '../../../state/assistants/AssistantAvatar.tsx';
import { EMOJI_CATEGORIES, readRecentEmojis, rememberEmoji } from './emoji.ts';
import styles from './picker.module.css';

export interface BuiltinAvatar {
  id: string;
  label: string;
  src: string;
}

interface PickerProps {
  value: string;
  builtinAvatars: BuiltinAvatar[];
  onChange(avatar: string): void;
}

/**
 * The children are the trigger's content, usually just a picture, so the button takes its
 * accessible name from the label.
 */
export function AvatarEmojiPicker({ children, onChange, ...props }: PickerProps & { children: ReactNode }) {
  const label = useTranslation().t('settings.assistantNameAvatar');
  return (
    <Popup
      kind="dialog"
      label={label}
      side="bottom"
      className={styles.picker}
      renderTrigger={(trigger) => (
        <button {...trigger} type="button" className={styles.choice} aria-label={label}>
          {children}
        </button>
      )}
    >
      {(closing) => <Panels {...props} onChange={closing(onChange)} />}
    </Popup>
  );
}

function Panels({ value, builtinAvatars, onChange }: PickerProps) {
  const { t } = useTranslation();
  // Opens on the pictures if the current avatar is one of them, otherwise on the emojis. With no
  // built-in pictures the test fails and the emojis are shown, which matters because the tab strip
  // is then not drawn and there would be no way to switch.
  const [tab, setTab] = useState(builtinAvatars.some(({ src }) => src === value) ? 'builtin' : 'emoji');
  const tabs = [
    { key: 'builtin', label: `👤 ${t('settings.assistantAvatarBuiltinTab')}` },
    { key: 'emoji', label: `🙂 ${t('settings.assistantAvatarEmojiTab')}` },
  ];
  return (
    <>
      {builtinAvatars.length > 0 && <TabStrip tabs={tabs} activeTab={tab} onTabChange={setTab} />}
      {tab === 'emoji' ? (
        <EmojiPanel onChange={onChange} />
      ) : (
        <div className={styles.pictures}>
          {builtinAvatars.map(({ id, label, src }) => (
            <button
              key={id}
              type="button"
              className={styles.choice}
              title={label}
              aria-pressed={src === value}
              onClick={() => onChange(src)}
            >
              <AssistantAvatar assistant={{ avatar: src }} size={48} />
            </button>
          ))}
        </div>
      )}
    </>
  );
}

function EmojiPanel({ onChange }: Pick<PickerProps, 'onChange'>) {
  const { t } = useTranslation();
  // Starts on a category with a fixed list. 'recent' would not do, since it is dropped below while
  // nothing has been chosen yet, and the grid would then stay empty.
  const [activeId, setActiveId] = useState('smileys');
  // The 'recent' entry has no emojis of its own, so they are filled in from storage on each
  // render. A category that is still empty afterwards gets no button.
  const categories = EMOJI_CATEGORIES.map((one) =>
    one.id === 'recent' ? { ...one, emojis: readRecentEmojis() } : one,
  ).filter(({ emojis }) => emojis.length > 0);

  // Remembered first, so that the emoji is among the recent ones whatever onChange goes on to do
  // with the panel.
  function choose(emoji: string): void {
    rememberEmoji(emoji);
    onChange(emoji);
  }

  return (
    <>
      <div className={styles.categories}>
        {categories.map(({ id, label, icon }) => (
          <button
            key={id}
            type="button"
            className={styles.choice}
            title={t(label)}
            aria-label={t(label)}
            aria-pressed={id === activeId}
            onClick={() => setActiveId(id)}
          >
            {icon}
          </button>
        ))}
      </div>
      <div className={styles.emojis}>
        {categories
          .find(({ id }) => id === activeId)
          ?.emojis.map((emoji) => (
            <button key={emoji} type="button" className={styles.choice} onClick={() => choose(emoji)}>
              {emoji}
            </button>
          ))}
      </div>
    </>
  );
}
