import { clsx } from 'clsx';
import { Languages, Moon, Sun } from 'lucide-react';
import { useTranslation } from 'react-i18next';
import { SUPPORTED_LANGUAGES } from '../../../common/language.ts';
import { useAuth } from '../../base/auth/AuthProvider.tsx';
import { signOutPending } from '../../base/auth/sign-out.ts';
import { Alert, Select } from '../../base/kit/index.ts';
import { switchLanguage } from '../../base/language/language.ts';
import { LANGUAGE_NAMES } from '../../base/language/names.ts';
import { APP_ICON_URL } from '../../base/platform/asset-url.ts';
import { isFrameless } from '../../base/platform/platform.ts';
import { useStore } from '../../base/react/store.ts';
import { useThemeContext } from '../../base/theme/ThemeProvider.tsx';
import { IconButton } from '../../base/widgets/IconButton.tsx';
import { LoadingState } from '../../base/widgets/states.tsx';
import { WindowControls } from '../../base/widgets/WindowControls.tsx';
import { AccountForm } from './form/AccountForm.tsx';
import { RemotePairingForm } from './form/RemotePairingForm.tsx';
import { useLoginForm } from './form/use-login-form.ts';
import styles from './LoginPage.module.css';
import { LoginScene } from './scene/LoginScene.tsx';

const NAMES = { ...LANGUAGE_NAMES, 'pt-BR': 'Português' };
const LANGUAGES = SUPPORTED_LANGUAGES.map((value) => ({ value, label: NAMES[value] }));

/** The router leads on as soon as somebody is signed in. */
export function LoginPage() {
  const { t } = useTranslation();
  const { status, remote } = useAuth();
  const isSignOutPending = useStore(signOutPending);
  const form = useLoginForm();
  if (status === 'checking') return <LoadingState />;
  return (
    <div className={styles.page}>
      <LoginBar isBusy={form.isBusy} onFailure={form.reportFailure} />
      <LoginScene />
      <main className={styles.side}>
        <div className={styles.column}>
          <img src={APP_ICON_URL} alt="" width={44} height={44} />
          {!navigator.cookieEnabled && <Alert type="warning" title={t('login.cookiesBlocked')} />}
          {isSignOutPending && <Alert type="warning" title={t('login.signOutPending')} />}
          {remote ? <RemotePairingForm /> : <AccountForm form={form} />}
        </div>
      </main>
    </div>
  );
}

function LoginBar({ isBusy, onFailure }: { isBusy: boolean; onFailure(): void }) {
  const { t, i18n } = useTranslation();
  const { theme, setTheme } = useThemeContext();
  const isDark = theme === 'dark';
  return (
    <header className={clsx(styles.bar, isFrameless() && styles.dragArea)}>
      <Select
        aria-label={t('login.languageToggle')}
        variant="borderless"
        prefix={<Languages size={16} aria-hidden />}
        value={i18n.language}
        options={LANGUAGES}
        virtual={false}
        popupMatchSelectWidth={false}
        disabled={isBusy}
        onChange={(language) => switchLanguage(language).catch(onFailure)}
      />
      <IconButton
        icon={isDark ? Sun : Moon}
        label={t(isDark ? 'login.rezu.light' : 'login.rezu.dark')}
        size="bar"
        disabled={isBusy}
        onClick={() => setTheme(isDark ? 'light' : 'dark').catch(onFailure)}
      />
      <WindowControls />
    </header>
  );
}
