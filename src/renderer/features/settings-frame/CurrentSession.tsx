/*
 * Shows the signed-in user's name beside a sign-out button. The button doesn't call `logout`
 * itself but hands it to `confirmSignOut`. The name sits in a `bdi` element, so that one written
 * from right to left can't reorder the text around it.
 */
import { useTranslation } from 'react-i18next';
import { useAuth } from '../../base/auth/AuthProvider.tsx';
import { Section, SettingRow } from '../../base/forms/Section.tsx';
import { Button } from '../../base/kit/index.ts';
import { confirmSignOut } from './sign-out.ts';

/** Who is signed in, and the way out for those without a keyboard. */
export function CurrentSession() {
  const { t } = useTranslation();
  const { user, logout } = useAuth();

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
        <Button danger onClick={() => confirmSignOut(logout)}>
          {t('settings.account.logout')}
        </Button>
      </SettingRow>
    </Section>
  );
}
