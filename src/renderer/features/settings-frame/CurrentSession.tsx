import { useTranslation } from 'react-i18next';
import { useAuth } from '../../base/auth/AuthProvider.tsx';
import { toastFailure } from '../../base/forms/feedback.ts';
import { Section, SettingRow } from '../../base/forms/Section.tsx';
import { Button, dialog } from '../../base/kit/index.ts';

/** Who is signed in, and the way out for those without a keyboard. */
export function CurrentSession() {
  const { t } = useTranslation();
  const { user, logout } = useAuth();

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
  );
}
