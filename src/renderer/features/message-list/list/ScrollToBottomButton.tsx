import { ArrowDown } from 'lucide-react';
import { useTranslation } from 'react-i18next';
import { useStore } from '../../../base/react/store.ts';
import { IconButton } from '../../../base/widgets/IconButton.tsx';
import type { Follower } from './follower.ts';
import styles from './overlays.module.css';

export function ScrollToBottomButton({ follower }: { follower: Follower }) {
  const { t } = useTranslation();
  if (!useStore(follower.isAway)) return null;
  return (
    <div className={styles.toBottom}>
      <IconButton
        icon={ArrowDown}
        size="bar"
        label={t('messages.scrollToBottom')}
        onClick={() => follower.scrollToBottom('smooth')}
      />
    </div>
  );
}
