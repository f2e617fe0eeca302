/*
 * Shows a login link as a QR code and keeps it fresh. `useQrCode` fetches a one-time code at the
 * mount, when the backend tells that one was spent, when its time is nearly over, and at a press
 * of the refresh button. The card builds the link from that code and the given origin.
 */
import { Copy, RefreshCw } from 'lucide-react';
import { useCallback, useEffect, useState } from 'react';
import { useTranslation } from 'react-i18next';
import { ipcBridge } from '../../../../common/api/ipc-bridge.ts';
import type { OneTimeCode } from '../../../../common/api/webui.ts';
import { SettingRow } from '../../../base/forms/Section.tsx';
import { toast } from '../../../base/kit/index.ts';
import { QRCode } from '../../../base/kit/QRCode.tsx';
import { formatDateTime } from '../../../base/language/format.ts';
import { i18n } from '../../../base/language/i18n.ts';
import { IconButton } from '../../../base/widgets/IconButton.tsx';
import { copyAndTell } from '../../../features/markdown/export-text.ts';
import styles from '../webui.module.css';

/** A minute before the backend lets a link expire. */
const RENEWAL_MS = 240_000;

export function QrLoginCard({ origin }: { origin: string }) {
  const { t } = useTranslation();
  const { code, isLoading, generate } = useQrCode();
  const link = code && `${origin}/qr-login?token=${code.token}`;
  const time = code && formatDateTime(code.expires_at_ms, i18n.language, { hour: '2-digit', minute: '2-digit' });

  // During a renewal the old picture gives way to the loading text, while its expiry time and copy
  // button stay. After a failure there is no code, so both go and the failure text is shown.
  return (
    <SettingRow label={t('settings.webui.qrLogin')} description={t('settings.webui.qrLoginHint')}>
      <div className={styles.qr}>
        {link && !isLoading ? (
          <QRCode value={link} size={140} level="M" />
        ) : (
          <p className={styles.qrPlace}>{t(isLoading ? 'common.loading' : 'settings.webui.qrGenerateFailed')}</p>
        )}
        <div className={styles.qrActions}>
          {time && t('settings.webui.qrExpires', { time })}
          {link && <IconButton icon={Copy} label={t('settings.webui.copyQrLink')} onClick={() => copyAndTell(link)} />}
          <IconButton icon={RefreshCw} label={t('settings.webui.refreshQr')} isBusy={isLoading} onClick={generate} />
        </div>
      </div>
    </SettingRow>
  );
}

function useQrCode() {
  const [state, setState] = useState<{ code?: OneTimeCode; isLoading: boolean }>({ isLoading: true });

  // The empty dependency list keeps `generate` the same at each render, so the effects below don't
  // run again because of it. That is why it uses the shared `i18n` and not the hook's `t`.
  const generate = useCallback(async () => {
    setState((current) => ({ ...current, isLoading: true }));
    try {
      setState({ code: await ipcBridge.webui.generateQRToken.invoke(), isLoading: false });
    } catch (error) {
      console.error('Generate QR code error:', error);
      toast.error(i18n.t('settings.webui.qrGenerateFailed'));
      // Dropping the code also ends the renewal timer. After a failure the next try comes from the
      // button or from a spent code.
      setState({ isLoading: false });
    }
  }, []);

  useEffect(() => void generate(), [generate]);
  // The next phone scans what the card still shows.
  useEffect(() => ipcBridge.webui.qrTokenSpent.on(() => void generate()), [generate]);
  // Each new code starts the wait afresh: one fetched at 0 s and replaced at 60 s is next renewed
  // at 300 s.
  useEffect(() => {
    if (!state.code) return;
    const timer = setTimeout(generate, RENEWAL_MS);
    return () => clearTimeout(timer);
  }, [state.code, generate]);

  return { ...state, generate };
}
