import { CircleCheck } from 'lucide-react';
import { useEffect, useEffectEvent, useState } from 'react';
import { useTranslation } from 'react-i18next';
import { getBaseUrl } from '../../../../common/backend-client/address.ts';
import type { ChannelPluginStatus } from '../../../../common/records/channel.ts';
import { isRecord, parseJson } from '../../../../common/values.ts';
import { SettingRow } from '../../../base/forms/Section.tsx';
import { Button, toast } from '../../../base/kit/index.ts';
import { QRCode } from '../../../base/kit/QRCode.tsx';
import { asText } from '../../../base/values/fields.ts';
import { Spinner } from '../../../base/widgets/Spinner.tsx';
import type { ChannelActions } from '../cards/statuses.ts';
import styles from '../channels.module.css';
import { PLATFORM_TEXTS } from '../platforms.ts';
import { type AwaitedNumber, WeixinNumber } from './WeixinNumber.tsx';

/** Without a code yet, it is being fetched. */
interface Login {
  qrData?: string;
  isScanned?: boolean;
  number?: AwaitedNumber;
}

export function WeixinLogin({ status, actions }: { status?: ChannelPluginStatus; actions: ChannelActions }) {
  const { t } = useTranslation();
  const [login, setLogin] = useState<Login>();
  const isLoggingIn = login !== undefined;
  // An expired session is cured by a new login, so it must not look like a good one.
  const isLoggedIn = status?.hasToken && status.enabled && status.status !== 'error';

  const finish = useEffectEvent(async ({ accountId, botToken }: Record<string, unknown>) => {
    await actions.enable(
      'weixin',
      { credentials: { account_id: accountId, bot_token: botToken } },
      PLATFORM_TEXTS.weixin.enabled,
    );
    setLogin(undefined);
  });
  const fail = useEffectEvent(({ message }: Record<string, unknown>) => {
    if (/expired|too many/i.test(asText(message) ?? '')) toast.warning(t('settings.weixin.loginExpired'));
    else toast.error(t('settings.weixin.loginError'));
    setLogin(undefined);
  });

  useEffect(() => {
    if (!isLoggingIn) return;
    const stream = new EventSource(`${getBaseUrl()}/api/channel/weixin/login`);
    stream.addEventListener('qr', (event) => setLogin({ qrData: asText(readData(event).qrcodeData) }));
    stream.addEventListener('scanned', () => setLogin((former) => ({ ...former, isScanned: true })));
    stream.addEventListener('number', (event) => {
      const { qrcode, isWrong } = readData(event);
      setLogin((former) => ({ ...former, number: { qrcode: asText(qrcode) ?? '', isWrong: isWrong === true } }));
    });
    stream.addEventListener('done', (event) => {
      stream.close();
      void finish(readData(event));
    });
    stream.addEventListener('error', (event) => {
      stream.close();
      fail(readData(event));
    });
    return () => stream.close();
  }, [isLoggingIn]);

  function renderControl() {
    if (isLoggedIn) {
      return (
        <>
          {status.connected ? <CircleCheck className={styles.success} aria-hidden /> : <Spinner />}
          <span>{t(status.connected ? 'settings.weixin.connected' : 'settings.dingtalk.statusConnecting')}</span>
          {status.botUsername && ` (${status.botUsername})`}
          <Button danger size="small" onClick={() => actions.disable('weixin', PLATFORM_TEXTS.weixin.disabled)}>
            {t('settings.weixin.disconnect')}
          </Button>
        </>
      );
    }
    if (!login?.qrData) {
      return (
        <Button type="primary" loading={isLoggingIn} onClick={() => setLogin({})}>
          {t('settings.weixin.loginButton')}
        </Button>
      );
    }
    if (login.number) {
      const { qrData } = login;
      return <WeixinNumber awaited={login.number} onEntered={() => setLogin({ qrData, isScanned: true })} />;
    }
    return (
      <div className={styles.qr}>
        <QRCode value={login.qrData} size={160} />
        <p className={styles.line}>
          {login.isScanned && <Spinner />}
          <span>{t(login.isScanned ? 'settings.weixin.scanned' : 'settings.weixin.scanPrompt')}</span>
        </p>
      </div>
    );
  }

  const description = isLoggedIn || login?.qrData ? undefined : t('settings.weixin.scanPrompt');
  return (
    <SettingRow label={t('settings.weixin.accountId')} description={description}>
      {renderControl()}
    </SettingRow>
  );
}

function readData(event: Event): Record<string, unknown> {
  const data = event instanceof MessageEvent ? parseJson(event.data) : undefined;
  return isRecord(data) ? data : {};
}
