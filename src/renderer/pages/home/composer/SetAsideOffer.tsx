import { Info, Trash2 } from 'lucide-react';
import { useTranslation } from 'react-i18next';
import { Button } from '../../../base/kit/index.ts';
import { useStore } from '../../../base/react/store.ts';
import { EllipsisText } from '../../../base/widgets/EllipsisText.tsx';
import { IconButton } from '../../../base/widgets/IconButton.tsx';
import { useSendBoxDraft } from '../../../features/composer/drafts.ts';
import { eventBus } from '../../../state/events/event-bus.ts';
import { bringBack, forget, type NewChat, newChats } from '../new-chats.ts';
import styles from '../page/SetupNotice.module.css';

export function SetAsideOffer() {
  const latest = useStore(newChats, ({ others }) => others.findLast(({ sent }) => !sent));
  return latest && <Offer chat={latest} />;
}

function Offer({ chat }: { chat: NewChat }) {
  const { t } = useTranslation();
  const { content } = useSendBoxDraft(chat.id);

  function open(): void {
    bringBack(chat);
    eventBus.emit('sendbox.focus');
  }

  return (
    <div className={styles.notice} role="status">
      <Info className={styles.hint} aria-hidden />
      <div className={styles.text}>
        <p>{t('guid.draftSetAside')}</p>
        <EllipsisText className={styles.excerpt}>{content}</EllipsisText>
      </div>
      <Button onClick={open}>{t('guid.bringDraftBack')}</Button>
      <IconButton icon={Trash2} label={t('common.delete')} onClick={() => forget(chat)} />
    </div>
  );
}
