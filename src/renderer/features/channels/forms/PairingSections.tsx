import { Check, Copy, Inbox, RefreshCw, Trash2, X } from 'lucide-react';
import type { ReactNode } from 'react';
import { useTranslation } from 'react-i18next';
import type { ChannelIdentity } from '../../../../common/records/channel.ts';
import { SettingRow } from '../../../base/forms/Section.tsx';
import { Button } from '../../../base/kit/index.ts';
import { formatDateTime } from '../../../base/language/format.ts';
import { IconButton } from '../../../base/widgets/IconButton.tsx';
import styles from '../channels.module.css';
import { type ChannelPairings, minutesUntilExpiry } from './pairings.ts';

export function PendingPairingsSection({ pairings }: { pairings: ChannelPairings }) {
  const { t } = useTranslation();
  return (
    <Panel
      title={t('settings.assistant.pendingPairings')}
      isLoading={pairings.pendingLoading}
      onRefresh={pairings.reloadPending}
    >
      {pairings.pending.length === 0 && (
        <p className={styles.empty}>
          <Inbox aria-hidden />
          {t('settings.assistant.noPendingPairings')}
        </p>
      )}
      {pairings.pending.map(({ code, expiresAt, ...person }) => (
        <SettingRow
          key={code}
          label={
            <span className={styles.line}>
              <Name person={person} />
              <IconButton
                icon={Copy}
                size="small"
                label={t('settings.assistant.copyCode')}
                onClick={() => pairings.copyCode(code)}
              />
            </span>
          }
          description={
            <>
              {t('settings.assistant.pairingCode')}: <code>{code}</code> |{' '}
              {t('settings.assistant.expiresInMinutes', { count: minutesUntilExpiry(expiresAt) })}
            </>
          }
        >
          <Button type="primary" size="small" icon={<Check size={14} />} onClick={() => pairings.approve(code)}>
            {t('settings.assistant.approve')}
          </Button>
          <Button danger size="small" icon={<X size={14} />} onClick={() => pairings.reject(code)}>
            {t('settings.assistant.reject')}
          </Button>
        </SettingRow>
      ))}
    </Panel>
  );
}

export function AuthorizedUsersSection({ pairings }: { pairings: ChannelPairings }) {
  const { t, i18n } = useTranslation();
  return (
    <Panel
      title={t('settings.assistant.authorizedUsers')}
      isLoading={pairings.usersLoading}
      onRefresh={pairings.reloadUsers}
    >
      {pairings.users.map((user) => {
        const platform =
          user.platformType === 'weixin' ? '' : `${t('settings.assistant.platform')}: ${user.platformType} | `;
        const since = `${t('settings.assistant.authorizedAt')}: ${formatDateTime(user.authorizedAt, i18n.language)}`;
        return (
          <SettingRow key={user.id} label={<Name person={user} />} description={platform + since}>
            <IconButton
              icon={Trash2}
              isDanger
              label={t('settings.assistant.revokeAccess')}
              onClick={() => pairings.revoke(user.id)}
            />
          </SettingRow>
        );
      })}
    </Panel>
  );
}

function Name({ person }: { person: ChannelIdentity }) {
  const { t } = useTranslation();
  return <bdi title={person.platformUserId}>{person.display_name || t('settings.assistant.unknownUser')}</bdi>;
}

function Panel({
  title,
  isLoading,
  onRefresh,
  children,
}: {
  title: string;
  isLoading: boolean;
  onRefresh(): void;
  children: ReactNode;
}) {
  const { t } = useTranslation();
  return (
    <div className={styles.panel}>
      <div className={styles.spread}>
        <h3>{title}</h3>
        <Button type="text" size="small" icon={<RefreshCw size={14} />} loading={isLoading} onClick={onRefresh}>
          {t('common.refresh')}
        </Button>
      </div>
      {children}
    </div>
  );
}
