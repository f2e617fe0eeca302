import { useTranslation } from 'react-i18next';
import { useStore } from '../../../base/react/store.ts';
import { getListedConversationName } from '../../../state/conversations/conversation-list.ts';
import { conversationMarks } from '../../../state/conversations/conversation-marks.ts';
import styles from './SpokenRequests.module.css';

/** Has a screen reader say which agent waits for the person, wherever they are. Of several chats only the new one is said. */
export function SpokenRequests() {
  const { t } = useTranslation();
  const ids = useStore(conversationMarks, (marks) => marks.waitingConfirmationConversationIds);
  return (
    <div className={styles.spoken} aria-live="polite">
      {[...ids].map((id) => (
        <p key={id}>
          {getListedConversationName(id) ?? t('conversation.welcome.newConversation')}:{' '}
          {t('conversation.taskSurface.activity.waitingInput')}
        </p>
      ))}
    </div>
  );
}
