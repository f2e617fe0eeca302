import { useTranslation } from 'react-i18next';
import useSWR from 'swr';
import { ipcBridge } from '../../../common/api/ipc-bridge.ts';
import { useAuth } from '../../base/auth/AuthProvider.tsx';
import { Section, SettingRow } from '../../base/forms/Section.tsx';
import { Alert, Button, toast } from '../../base/kit/index.ts';
import { FailedState, Skeleton } from '../../base/widgets/states.tsx';
import { CurrentSession } from '../../features/settings-frame/CurrentSession.tsx';
import { SettingsPageWrapper } from '../../features/settings-frame/SettingsPageWrapper.tsx';
import { describeAccountFailure } from './profile/failure.ts';
import { Identity } from './profile/Identity.tsx';
import { ProfileForm } from './profile/ProfileForm.tsx';

/** The account edition's page under /settings/account. */
export function ProfilePage() {
  const { t } = useTranslation();
  const { remote } = useAuth();
  const { data, error, mutate } = useSWR(remote ? null : 'account.profile', () =>
    ipcBridge.rezuAccount.settings.invoke({ kind: 'profile' }),
  );

  /** On the service's own page, in the person's browser. */
  async function changePassword(): Promise<void> {
    const { code } = await ipcBridge.rezuAccount.open.invoke({ page: 'reset' });
    if (code) toast.error(describeAccountFailure(t, code));
  }

  const hasFailed = Boolean(error) || data?.success === false;

  return (
    <SettingsPageWrapper title={t('settings.account.title')} description={t('settings.account.subtitle')}>
      <Section title={t('settings.account.profile')}>
        {remote && <Alert type="info" title={t('settings.account.errors.unavailable')} />}
        {!remote && !data && !error && <Skeleton rows={3} />}
        {hasFailed && <FailedState title={describeAccountFailure(t, data?.code)} onRetry={() => mutate()} />}
        {data?.profile && (
          <>
            <Identity name={data.profile.displayName} />
            <ProfileForm saved={data.profile} onSaved={(answer) => void mutate(answer, false)} />
          </>
        )}
      </Section>
      {!remote && (
        <Section title={t('settings.account.security')}>
          <SettingRow label={t('settings.account.password')} description={t('settings.account.passwordHint')}>
            <Button onClick={changePassword}>{t('settings.account.change')}</Button>
          </SettingRow>
        </Section>
      )}
      <CurrentSession />
    </SettingsPageWrapper>
  );
}
