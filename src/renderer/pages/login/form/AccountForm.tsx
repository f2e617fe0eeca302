import { type SubmitEvent, useEffect, useRef } from 'react';
import { useTranslation } from 'react-i18next';
import { Field } from '../../../base/forms/Field.tsx';
import { Alert, Button, Checkbox, Input } from '../../../base/kit/index.ts';
import styles from './form.module.css';
import type { LoginForm } from './use-login-form.ts';

export function AccountForm({ form }: { form: LoginForm }) {
  const { t } = useTranslation();
  const { isRegistering, isBusy, notice } = form;
  const lastFocused = useRef<Element | null>(null);
  const noticeBox = useRef<HTMLDivElement>(null);
  // A field loses the keyboard while it is disabled, and the next try should need no click.
  useEffect(() => {
    if (isBusy) return;
    if (lastFocused.current instanceof HTMLElement) lastFocused.current.focus();
    lastFocused.current = null;
    // A phone's keyboard leaves little room, and the field that has the focus takes it.
    noticeBox.current?.scrollIntoView({ block: 'nearest' });
  }, [isBusy]);

  function submit(event: SubmitEvent): void {
    event.preventDefault();
    lastFocused.current = document.activeElement;
    void form.submit();
  }

  const link = (textKey: string, onClick: () => void) => (
    <button type="button" className={styles.link} onClick={onClick}>
      {t(textKey)}
    </button>
  );

  return (
    <form onSubmit={submit} noValidate>
      <fieldset className={styles.form} disabled={isBusy}>
        <header className={styles.header}>
          <h1>{t(isRegistering ? 'login.rezu.registerTitle' : 'login.rezu.welcome')}</h1>
          <p>{t(isRegistering ? 'login.rezu.registerReady' : 'login.rezu.ready')}</p>
        </header>
        <AccountFields form={form} />
        {notice && (
          <div ref={noticeBox} className={styles.notice}>
            <Alert type={notice.type} title={t(notice.textKey)} />
          </div>
        )}
        {!isRegistering && (
          <div className={styles.options}>
            <Checkbox checked={form.remember} onChange={({ target }) => form.setRemember(target.checked)}>
              {t('login.rezu.remember')}
            </Checkbox>
            {link('login.rezu.forgot', () => form.open('reset'))}
          </div>
        )}
        <Button type="primary" htmlType="submit" size="large" loading={isBusy}>
          {t(isRegistering ? 'login.rezu.createWorkspace' : 'login.rezu.enter')}
        </Button>
        <p className={styles.line}>
          {t(isRegistering ? 'login.rezu.backToLogin' : 'login.rezu.firstVisit')}
          {link(isRegistering ? 'login.rezu.welcome' : 'login.rezu.create', form.switchMode)}
        </p>
        {notice?.type === 'info' && <Button onClick={() => form.open('login')}>{t('login.rezu.secureLogin')}</Button>}
        <footer className={styles.footer}>
          <span>{t('login.rezu.personalWorkspace')}</span>
          {link('login.rezu.terms', () => form.open('terms'))}
          {link('login.rezu.privacy', () => form.open('privacy'))}
        </footer>
      </fieldset>
    </form>
  );
}

function AccountFields({ form }: { form: LoginForm }) {
  const { t } = useTranslation();
  const { isRegistering, setFields } = form;
  const passwordRule = isRegistering ? t('login.rezu.registerPasswordRule') : undefined;
  return (
    <>
      <Field label={t('login.rezu.account')}>
        {(control) => (
          <Input
            {...control}
            name="username"
            size="large"
            autoComplete="username"
            autoCapitalize="none"
            spellCheck={false}
            placeholder={t(isRegistering ? 'login.rezu.registerUsernameRule' : 'login.usernamePlaceholder')}
            value={form.username}
            onChange={({ target }) => setFields({ username: target.value })}
          />
        )}
      </Field>
      <Field label={t('login.password')} hint={passwordRule}>
        {(control) => (
          <Input.Password
            {...control}
            name="password"
            size="large"
            autoComplete={isRegistering ? 'new-password' : 'current-password'}
            placeholder={passwordRule ?? t('login.passwordPlaceholder')}
            value={form.password}
            onChange={({ target }) => setFields({ password: target.value })}
          />
        )}
      </Field>
      {isRegistering && (
        <Field label={t('login.rezu.confirmPassword')}>
          {(control) => (
            <Input.Password
              {...control}
              name="confirmPassword"
              size="large"
              autoComplete="new-password"
              placeholder={t('login.rezu.confirmPassword')}
              value={form.confirmation}
              onChange={({ target }) => setFields({ confirmation: target.value })}
            />
          )}
        </Field>
      )}
    </>
  );
}
