import { Check, Copy, Inbox, RefreshCw, Trash2, X } from 'lucide-react';
import { type ReactNode, useRef } from 'react';
import { useTranslation } from 'react-i18next';
import type {
  ChannelAuthorizedUser,
  ChannelIdentity,
  ChannelPairingRequest,
} from '../../../../common/records/channel.ts';
import { SettingRow } from '../../../base/forms/Section.tsx';
import { Button } from '../../../base/kit/index.ts';
import { formatDateTime } from '../../../base/language/format.ts';
import { useArmed } from '../../../base/react/armed.ts';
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
      {pairings.pending.map((request, index) => (
        <PendingRow key={request.code} {...{ request, index, pairings }} />
      ))}
    </Panel>
  );
}

interface RowProps {
  index: number;
  pairings: ChannelPairings;
}

function PendingRow({ request, index, pairings }: RowProps & { request: ChannelPairingRequest }) {
  const { code, expiresAt } = request;
  const { t } = useTranslation();
  const act = useRowActions(index);
  return (
    <SettingRow
      label={
        <span className={styles.line}>
          <Name person={request} />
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
      <Button type="primary" size="small" icon={<Check size={14} />} {...act(() => pairings.approve(code))}>
        {t('settings.assistant.approve')}
      </Button>
      <Button danger size="small" icon={<X size={14} />} {...act(() => pairings.reject(code))}>
        {t('settings.assistant.reject')}
      </Button>
    </SettingRow>
  );
}

/** One action at a time: a code is good for one answer. */
function useRowActions(index: number) {
  const arm = useArmed(index);
  const isBusy = useRef(false);
  return (action: () => Promise<void>) =>
    arm(() => {
      if (isBusy.current) return;
      isBusy.current = true;
      void action().finally(() => {
        isBusy.current = false;
      });
    });
}

export function AuthorizedUsersSection({ pairings }: { pairings: ChannelPairings }) {
  const { t } = useTranslation();
  return (
    <Panel
      title={t('settings.assistant.authorizedUsers')}
      isLoading={pairings.usersLoading}
      onRefresh={pairings.reloadUsers}
    >
      {pairings.users.map((user, index) => (
        <UserRow key={user.id} {...{ user, index, pairings }} />
      ))}
    </Panel>
  );
}

function UserRow({ user, index, pairings }: RowProps & { user: ChannelAuthorizedUser }) {
  const { t, i18n } = useTranslation();
  const act = useRowActions(index);
  const platform = user.platformType === 'weixin' ? '' : `${t('settings.assistant.platform')}: ${user.platformType} | `;
  const since = `${t('settings.assistant.authorizedAt')}: ${formatDateTime(user.authorizedAt, i18n.language)}`;
  return (
    <SettingRow label={<Name person={user} />} description={platform + since}>
      <IconButton
        icon={Trash2}
        isDanger
        label={t('settings.assistant.revokeAccess')}
        {...act(() => pairings.revoke(user.id))}
      />
    </SettingRow>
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
