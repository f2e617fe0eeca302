import { clsx } from 'clsx';
import { ArrowLeftRight, CirclePause, Ellipsis } from 'lucide-react';
import { useTranslation } from 'react-i18next';
import { Dropdown } from '../../../base/kit/Dropdown.ts';
import { dialog, Tooltip } from '../../../base/kit/index.ts';
import { formatNumber } from '../../../base/language/format.ts';
import { useArmed } from '../../../base/react/armed.ts';
import { useIsMobile } from '../../../base/viewport/layout-context.ts';
import { EllipsisText } from '../../../base/widgets/EllipsisText.tsx';
import { IconButton } from '../../../base/widgets/IconButton.tsx';
import styles from './DraftBox.module.css';
import type { CommandQueuePanelProps } from './props.ts';
import { SortableCommands } from './SortableCommands.tsx';

export function DraftBox(props: CommandQueuePanelProps) {
  const { queue } = props;
  const { t, i18n } = useTranslation(undefined, { keyPrefix: 'conversation.commandQueue' });
  const isMobile = useIsMobile();
  // The box shrinks under the pointer of whoever has just sent or removed a text.
  const arm = useArmed(queue.items.length);

  function confirmClear(): void {
    dialog.confirm({
      title: t('clearConfirmTitle'),
      content: t('clearConfirmContent'),
      okText: t('clear'),
      okButtonProps: { danger: true },
      onOk: () => queue.clear(),
    });
  }

  const help = (
    <div className={styles.help}>
      <p>{t('helpIntro')}</p>
      <p>
        <b>{t('mode.auto')}</b>
        {t('helpAuto')}
      </p>
      <p>
        <b>{t('mode.manual')}</b>
        {t('helpManual')}
      </p>
    </div>
  );
  const menuItems = [
    // There is no pointer to rest on the mode button.
    ...(isMobile ? [{ key: 'help', type: 'group' as const, label: help }] : []),
    { key: 'clear', danger: true, label: t('clear'), onClick: confirmClear },
  ];

  return (
    <section aria-label={t('title')} className={styles.box}>
      <header className={styles.header}>
        <EllipsisText className={styles.title}>{t('title')}</EllipsisText>
        <span className={styles.count}>{formatNumber(queue.items.length, i18n.language)}</span>
        <Tooltip title={isMobile ? undefined : help} mouseEnterDelay={0.4} arrow={false}>
          <button
            type="button"
            aria-label={t('modeToggle')}
            aria-pressed={queue.mode === 'auto'}
            className={clsx(styles.mode, queue.mode === 'auto' && styles.auto)}
            {...arm(queue.toggleMode)}
          >
            <span>{t(`mode.${queue.mode}`)}</span>
            <ArrowLeftRight size={12} aria-hidden />
          </button>
        </Tooltip>
        <Dropdown trigger={['click']} placement="bottomRight" menu={{ items: menuItems }}>
          <IconButton icon={Ellipsis} size="small" label={t('moreActions')} aria-haspopup="menu" />
        </Dropdown>
      </header>
      {queue.isPaused && (
        <p role="status" className={styles.paused}>
          <CirclePause size={14} aria-hidden />
          {t(queue.hasFailedTurn ? 'pausedAfterFailedTurn' : 'pausedAfterFailure')}
        </p>
      )}
      <SortableCommands {...props} isMobile={isMobile} />
    </section>
  );
}
