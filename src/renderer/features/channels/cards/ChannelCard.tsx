import { ChevronDown } from 'lucide-react';
import { type ReactNode, useState } from 'react';
import { useTranslation } from 'react-i18next';
import type { ChannelPluginStatus } from '../../../../common/records/channel.ts';
import { Status } from '../../../base/forms/Status.tsx';
import { Switch } from '../../../base/kit/index.ts';
import { EllipsisText } from '../../../base/widgets/EllipsisText.tsx';
import styles from '../channels.module.css';

interface ChannelCardProps {
  title: string;
  logo: ReactNode;
  status?: ChannelPluginStatus;
  /** At the end of the title. */
  note?: ReactNode;
  isOpenAtFirst?: boolean;
  /** Left out, the channel is coming soon. */
  onToggleEnabled?(isOn: boolean): Promise<void>;
  children: ReactNode;
}

export function ChannelCard({
  title,
  logo,
  status,
  note,
  isOpenAtFirst = false,
  onToggleEnabled,
  children,
}: ChannelCardProps) {
  const { t } = useTranslation();
  const [isOpen, setOpen] = useState(isOpenAtFirst);
  // The form loads when it is first shown, and keeps what was typed while it is folded away.
  const [wasOpened, setOpened] = useState(isOpenAtFirst);
  const [isBusy, setBusy] = useState(false);

  function toggleOpen(): void {
    setOpen(!isOpen);
    setOpened(true);
  }

  async function toggleEnabled(isOn: boolean): Promise<void> {
    setBusy(true);
    await onToggleEnabled?.(isOn);
    setBusy(false);
  }

  return (
    <section className={styles.card} aria-label={title}>
      <header className={styles.header}>
        <button type="button" className={styles.fold} aria-expanded={isOpen} onClick={toggleOpen}>
          <ChevronDown className={styles.chevron} aria-hidden />
          {logo}
          <EllipsisText>{title}</EllipsisText>
          {!onToggleEnabled && <span className={styles.tag}>{t('settings.channels.comingSoon')}</span>}
          {status?.enabled && !status.connected && <ConnectionBadge status={status} />}
          {note}
        </button>
        <Switch
          aria-label={title}
          checked={status?.enabled ?? false}
          disabled={!onToggleEnabled}
          loading={isBusy}
          onChange={toggleEnabled}
        />
      </header>
      {wasOpened && (
        <div className={styles.body} hidden={!isOpen}>
          {children}
        </div>
      )}
    </section>
  );
}

/** A switch that is on would otherwise say that all is well. */
function ConnectionBadge({ status }: { status: ChannelPluginStatus }) {
  const { t } = useTranslation();
  const hasFailed = status.status === 'error';
  return (
    <Status tone={hasFailed ? 'danger' : 'warning'}>
      {t(hasFailed ? 'common.error' : 'settings.dingtalk.statusConnecting')}
    </Status>
  );
}
