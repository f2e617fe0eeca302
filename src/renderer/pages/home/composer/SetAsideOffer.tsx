import { Info, Trash2 } from 'lucide-react';
import { useTranslation } from 'react-i18next';
import { Button } from '../../../base/kit/index.ts';
import { useStore } from '../../../base/react/store.ts';
import { EllipsisText } from '../../../base/widgets/EllipsisText.tsx';
import { IconButton } from '../../../base/widgets/IconButton.tsx';
import { useSendBoxDraft } from '../../../features/composer/drafts.ts';
import { bringBack, forget, newChats } from '../new-chats.ts';
import styles from '../page/SetupNotice.module.css';

export function SetAsideOffer() {
  const { t } = useTranslation();
  const chat = useStore(newChats, ({ others }) => others.findLast(({ sent }) => !sent));
  const { content } = useSendBoxDraft(chat?.id ?? '');
  if (!chat) return null;

  return (
    <div className={styles.notice} role="status">
      <Info className={styles.hint} aria-hidden />
      <div className={styles.text}>
        <p>{t('guid.draftSetAside')}</p>
        <EllipsisText className={styles.excerpt}>{content}</EllipsisText>
      </div>
      <Button onClick={() => bringBack(chat)}>{t('guid.bringDraftBack')}</Button>
      <IconButton icon={Trash2} label={t('common.delete')} onClick={() => forget(chat)} />
    </div>
  );
}
