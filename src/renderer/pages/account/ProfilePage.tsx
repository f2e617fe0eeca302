import { useTranslation } from 'react-i18next';
import useSWR from 'swr';
import { ipcBridge } from '../../../common/api/ipc-bridge.ts';
import { useAuth } from '../../base/auth/AuthProvider.tsx';
import { toastFailure } from '../../base/forms/feedback.ts';
import { Section, SettingRow } from '../../base/forms/Section.tsx';
import { Alert, Button, dialog } from '../../base/kit/index.ts';
import { FailedState, Skeleton } from '../../base/widgets/states.tsx';
import { SettingsPageWrapper } from '../../features/settings-frame/SettingsPageWrapper.tsx';
import { describeAccountFailure } from './profile/failure.ts';
import { ProfileForm } from './profile/ProfileForm.tsx';

/** The account edition's page under /settings/account. */
export function ProfilePage() {
  const { t } = useTranslation();
  const { user, remote, logout } = useAuth();
  const { data, error, mutate } = useSWR(remote ? null : 'account.profile', () =>
    ipcBridge.rezuAccount.settings.invoke({ kind: 'profile' }),
  );
  const hasFailed = Boolean(error) || data?.success === false;

  function confirmSignOut(): void {
    dialog.confirm({
      title: t('settings.account.logout'),
      content: t('settings.account.logoutConfirm'),
      okText: t('settings.account.logout'),
      cancelText: t('settings.account.cancel'),
      okButtonProps: { danger: true },
      onOk: () => logout().catch(toastFailure('common.error')),
    });
  }

  return (
    <SettingsPageWrapper title={t('settings.account.title')} description={t('settings.account.subtitle')}>
      <Section title={t('settings.account.profile')}>
        {remote && <Alert type="info" title={t('settings.account.errors.unavailable')} />}
        {!remote && !data && !error && <Skeleton rows={3} />}
        {hasFailed && <FailedState title={describeAccountFailure(t, data?.code)} onRetry={() => mutate()} />}
        {data?.profile && <ProfileForm saved={data.profile} onSaved={(answer) => void mutate(answer, false)} />}
      </Section>
      <Section title={t('settings.account.session')}>
        <SettingRow
          label={
            <>
              {t('settings.account.signedIn')} · <bdi>{user?.username}</bdi>
            </>
          }
          description={t('settings.account.logoutHint')}
        >
          <Button danger onClick={confirmSignOut}>
            {t('settings.account.logout')}
          </Button>
        </SettingRow>
      </Section>
    </SettingsPageWrapper>
  );
}
