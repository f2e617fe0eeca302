import { useTranslation } from 'react-i18next';
import type { ChannelPluginStatus } from '../../../../common/records/channel.ts';
import { FailureDetail } from '../../../base/forms/Status.tsx';
import styles from '../channels.module.css';
import { type LivePlatform, PLATFORM_TEXTS } from '../platforms.ts';

/** Says of a channel that is on what is wrong with it, or else how its first user gets in. */
export function ConnectionBox({
  platform,
  status,
  hasUsers,
}: {
  platform: LivePlatform;
  status: ChannelPluginStatus;
  hasUsers: boolean;
}) {
  const { t } = useTranslation();
  const { connected, error, botUsername } = status;
  const isApplication = platform === 'lark' || platform === 'dingtalk';
  if (!error && (hasUsers || !(connected || isApplication))) return null;
  // These words name no platform.
  const namespace = platform === 'lark' ? 'settings.lark' : 'settings.dingtalk';
  const connectedTone = error ? 'warning' : 'success';
  const [tone, badge] = connected
    ? [connectedTone, 'Connected']
    : error
      ? ['danger', 'Error']
      : ['warning', 'Connecting'];

  return (
    <div className={styles.box} data-tone={isApplication || error ? tone : undefined} role="status">
      {(isApplication || error) && (
        <p className={styles.spread}>
          <strong>{t(`${namespace}.connectionStatus`)}</strong>
          {t(`${namespace}.status${badge}`)}
        </p>
      )}
      {error && <FailureDetail text={error} />}
      {!connected && !error && <p>{t(`${namespace}.waitingConnection`)}</p>}
      {connected && !hasUsers && (
        <>
          <strong>{t('settings.assistant.nextSteps')}</strong>
          <ol>
            {PLATFORM_TEXTS[platform].steps.map((key, index) => (
              <li key={key}>
                {t(key)} {index === 0 && botUsername && !isApplication && <code dir="ltr">@{botUsername}</code>}
              </li>
            ))}
          </ol>
        </>
      )}
    </div>
  );
}
