/*
 * Lets the owner create a one-time code and shows it both as text and as a QR code to scan. The
 * panel holds the code and a failure flag, and the card only displays what it is given. Creating
 * and refreshing are the same call, so a new code simply takes the place of the old one. Neither
 * button nor card appears unless the server runs and has an address.
 */
import { useState } from 'react';
import { useTranslation } from 'react-i18next';
import { ipcBridge } from '../../../../common/api/ipc-bridge.ts';
import type { OneTimeCode, WebUIStatus } from '../../../../common/api/webui.ts';
import { useAuth } from '../../../base/auth/AuthProvider.tsx';
import { Field } from '../../../base/forms/Field.tsx';
import { Section } from '../../../base/forms/Section.tsx';
import { Alert, Button, Input } from '../../../base/kit/index.ts';
import { QRCode } from '../../../base/kit/QRCode.tsx';
import { formatTime } from '../../../base/language/format.ts';
import { LOGIN_PATH } from '../../../base/navigation/navigation.ts';
import styles from '../webui.module.css';

/** With an account, a browser gets in by a code in place of a password. */
export function RemotePairingPanel({ status }: { status: WebUIStatus }) {
  const { t } = useTranslation();
  const name = useAuth().user?.username ?? '';
  // Lives only as long as this instance; WebuiPanel changes the key when the server's state or
  // addresses change, which drops the code.
  const [pairing, setPairing] = useState<OneTimeCode>();
  const [hasFailed, setFailed] = useState(false);
  // False while the server is stopped. Otherwise the network address wins, and the local one
  // serves when there is none.
  const origin = status.running && (status.networkUrl ?? status.localUrl);

  async function createCode(): Promise<void> {
    // A rejected call becomes null, so both kinds of missing result take the same path.
    const created = await ipcBridge.webui.createPairing.invoke().catch(() => null);
    setFailed(!created);
    // After a failed refresh the earlier code stays on display below the alert.
    if (created) setPairing(created);
  }

  return (
    <Section title={t('settings.remote.pairing')} description={t('settings.remote.ownerHint', { name })}>
      <div className={styles.stack}>
        {hasFailed && <Alert type="error" title={t('settings.remote.failed')} />}
        <p>{t(origin ? 'settings.remote.networkHint' : 'settings.remote.enableFirst')}</p>
        {origin && pairing && <PairingCodeCard pairing={pairing} origin={origin} onRefresh={createCode} />}
        {origin && !pairing && <Button onClick={createCode}>{t('settings.remote.createCode')}</Button>}
        <p className={styles.state}>{t('settings.remote.revokeHint')}</p>
      </div>
    </Section>
  );
}

/**
 * The pairing query is placed after the # in the QR code's link, so it is part of the fragment,
 * which a browser does not send in its HTTP request.
 */
function PairingCodeCard({ pairing, origin, onRefresh }: { pairing: OneTimeCode; origin: string; onRefresh(): void }) {
  const { t, i18n } = useTranslation();
  const expiry = t('settings.webui.qrExpires', { time: formatTime(pairing.expires_at_ms, i18n.language) });
  return (
    <div className={styles.pairing}>
      <div className={styles.stack}>
        <Field label={t('settings.remote.code')} hint={expiry}>
          {(control) => <Input {...control} dir="ltr" value={pairing.token} readOnly />}
        </Field>
        <Button size="small" onClick={onRefresh}>
          {t('settings.webui.refreshQr')}
        </Button>
      </div>
      <QRCode value={`${origin}/#${LOGIN_PATH}?pair=${pairing.token}`} size={120} />
    </div>
  );
}
