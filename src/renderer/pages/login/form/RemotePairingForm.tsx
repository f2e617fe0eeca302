import { type SubmitEvent, useEffect, useState } from 'react';
import { useTranslation } from 'react-i18next';
import { sendJson } from '../../../../common/backend-client/exchange.ts';
import { useAuth } from '../../../base/auth/AuthProvider.tsx';
import { hasSessionLapsed } from '../../../base/auth/session.ts';
import { settleSignOut } from '../../../base/auth/sign-out.ts';
import { Field } from '../../../base/forms/Field.tsx';
import { Alert, Button, Input } from '../../../base/kit/index.ts';
import { LOGIN_PATH } from '../../../base/navigation/navigation.ts';
import styles from './form.module.css';

const CODE_LENGTH = 16;

/** Under remote access a code from the desktop takes the place of name and password. */
export function RemotePairingForm() {
  const { t } = useTranslation();
  const { refresh } = useAuth();
  const [code, setCode] = useState(() => new URLSearchParams(location.hash.split('?')[1]).get('pair') ?? '');
  const [phase, setPhase] = useState<'lapsed' | 'idle' | 'busy' | 'failed'>(() =>
    hasSessionLapsed() ? 'lapsed' : 'idle',
  );
  // The code leaves the address bar and the history.
  useEffect(() => history.replaceState(history.state, '', `#${LOGIN_PATH}`), []);

  async function connect(event: SubmitEvent): Promise<void> {
    event.preventDefault();
    if (phase === 'busy' || !code.trim()) return;
    setPhase('busy');
    await settleSignOut();
    const isPaired = await sendJson('POST', '/api/remote/pair', { code: code.trim().toLowerCase() }).then(
      ({ ok }) => ok,
      () => false,
    );
    if (isPaired) {
      setCode('');
      globalThis.__websocketReconnect?.();
      await refresh();
    }
    setPhase(isPaired ? 'idle' : 'failed');
  }

  return (
    <form className={styles.form} onSubmit={connect}>
      <header className={styles.header}>
        <h1>{t('settings.remote.title')}</h1>
        <p>{t('settings.remote.connectHint')}</p>
      </header>
      <Field label={t('settings.remote.code')}>
        {(control) => (
          <Input
            {...control}
            size="large"
            dir="ltr"
            autoComplete="one-time-code"
            autoCapitalize="none"
            placeholder={t('settings.remote.code')}
            value={code}
            onChange={({ target }) => setCode(target.value.trim().slice(0, CODE_LENGTH))}
          />
        )}
      </Field>
      {phase === 'lapsed' && <Alert type="error" title={t('conversation.managedError.session.title')} />}
      {phase === 'failed' && <Alert type="error" title={t('settings.remote.failed')} />}
      <Button type="primary" htmlType="submit" size="large" disabled={!code.trim()} loading={phase === 'busy'}>
        {t('settings.remote.connect')}
      </Button>
    </form>
  );
}
