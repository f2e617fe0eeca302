import { type FormEvent, useId, useState } from 'react';
import { useTranslation } from 'react-i18next';
import { ipcBridge } from '../../../../common/api/ipc-bridge.ts';
import { Button, Input, toast } from '../../../base/kit/index.ts';
import { getErrorMessage } from '../../../base/values/error-message.ts';
import styles from '../channels.module.css';

export interface AwaitedNumber {
  qrcode: string;
  /** Of the number that was entered before. */
  isWrong: boolean;
}

/** Before some logins WeChat wants proof that phone and computer are in the same hands. */
export function WeixinNumber({ awaited, onEntered }: { awaited: AwaitedNumber; onEntered(): void }) {
  const { t } = useTranslation();
  const id = useId();
  const [number, setNumber] = useState('');
  const [isSending, setSending] = useState(false);

  async function enter(event: FormEvent): Promise<void> {
    event.preventDefault();
    setSending(true);
    try {
      await ipcBridge.channel.enterWeixinNumber.invoke({ qrcode: awaited.qrcode, number });
      onEntered();
    } catch (error) {
      toast.error(getErrorMessage(error));
      setSending(false);
    }
  }

  return (
    <form className={styles.qr} onSubmit={enter}>
      <label htmlFor={id}>{t('settings.weixin.enterNumber')}</label>
      <div className={styles.credential}>
        <Input
          id={id}
          autoFocus
          autoComplete="off"
          inputMode="numeric"
          value={number}
          onChange={({ target }) => setNumber(target.value)}
        />
        <Button type="primary" htmlType="submit" disabled={!number.trim()} loading={isSending}>
          {t('common.confirm')}
        </Button>
      </div>
      {awaited.isWrong && (
        <p className={styles.warning} role="alert">
          {t('settings.weixin.wrongNumber')}
        </p>
      )}
    </form>
  );
}
