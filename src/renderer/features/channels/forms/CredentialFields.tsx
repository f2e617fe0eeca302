import { ChevronDown } from 'lucide-react';
import { type MouseEvent, useState } from 'react';
import { useTranslation } from 'react-i18next';
import type { ChannelPluginStatus } from '../../../../common/records/channel.ts';
import { SettingRow } from '../../../base/forms/Section.tsx';
import { Button, Input, Tooltip } from '../../../base/kit/index.ts';
import { openExternalUrl } from '../../../base/platform/external-link.ts';
import { SecretInput } from '../../../base/widgets/SecretInput.tsx';
import type { ChannelActions } from '../cards/statuses.ts';
import styles from '../channels.module.css';
import {
  CREDENTIAL_FORMS,
  type CredentialField,
  type CredentialPlatform,
  type TypedCredentials,
  testAndEnable,
} from './credentials.ts';

const MASK = '•'.repeat(16);

interface CredentialFieldsProps {
  platform: CredentialPlatform;
  status?: ChannelPluginStatus;
  actions: ChannelActions;
  /** Users were authorised for this bot, and must not be carried over to another. */
  isLocked: boolean;
  typed: TypedCredentials;
  onType(typed: TypedCredentials): void;
}

export function CredentialFields({ platform, status, actions, isLocked, typed, onType }: CredentialFieldsProps) {
  const { t } = useTranslation();
  const { fields, namespace, consoleUrl } = CREDENTIAL_FORMS[platform];
  const required = fields.filter(({ sample }) => sample);
  const optional = fields.filter(({ sample }) => !sample);
  const [touched, setTouched] = useState<CredentialField[]>([]);
  const [isTesting, setTesting] = useState(false);
  const [showsOptional, setShowsOptional] = useState(false);
  const hasToken = status?.hasToken ?? false;
  const isBlank = ({ name }: CredentialField) => !typed[name]?.trim();
  const keepsStored = hasToken && required.every(isBlank);

  async function test(): Promise<void> {
    setTouched(required);
    setTesting(true);
    await testAndEnable(platform, typed, actions);
    setTesting(false);
  }

  function openConsole(event: MouseEvent<HTMLAnchorElement>): void {
    event.preventDefault();
    openExternalUrl(event.currentTarget.href).catch((error: unknown) =>
      console.error('Failed to open the console:', error),
    );
  }

  function renderField(field: CredentialField) {
    const { name, sample } = field;
    const isMarked = Boolean(namespace && sample);
    const Text = field.isPlain ? Input : SecretInput;
    const lead = isMarked && t(`${namespace}.devConsoleLink`);
    const label = (
      <>
        {t(field.label)}
        {isMarked && (
          <span className={styles.required} aria-hidden>
            {' '}
            *
          </span>
        )}
      </>
    );
    const description = (
      <>
        {lead && consoleUrl ? (
          <a href={consoleUrl} onClick={openConsole}>
            {lead}
          </a>
        ) : (
          lead
        )}{' '}
        {t(field.description)}
      </>
    );
    return (
      <SettingRow key={name} label={label} description={description}>
        {(id) => (
          <Tooltip title={isLocked ? t('settings.assistant.tokenLocked') : undefined}>
            <div className={styles.credential}>
              <Text
                id={id}
                autoComplete="off"
                disabled={isLocked}
                status={isMarked && !hasToken && touched.includes(field) && isBlank(field) ? 'error' : undefined}
                placeholder={!sample ? t('settings.lark.optional') : isLocked || hasToken ? MASK : sample}
                value={typed[name]}
                onChange={({ target }) => onType({ ...typed, [name]: target.value })}
                onBlur={() => setTouched([...touched, field])}
              />
              {!namespace && field === required.at(-1) && (
                <Button disabled={isLocked} loading={isTesting} onClick={test}>
                  {t('settings.assistant.testConnection')}
                </Button>
              )}
            </div>
          </Tooltip>
        )}
      </SettingRow>
    );
  }

  return (
    <>
      {required.map(renderField)}
      {optional.length > 0 && (
        <button
          type="button"
          className={styles.disclosure}
          aria-expanded={showsOptional}
          onClick={() => setShowsOptional(!showsOptional)}
        >
          <ChevronDown className={styles.chevron} aria-hidden />
          {t(`${namespace}.${showsOptional ? 'hide' : 'show'}OptionalFields`)}
        </button>
      )}
      {showsOptional && optional.map(renderField)}
      {namespace && !isLocked && !status?.connected && (
        <div className={styles.submit}>
          {keepsStored && <p className={styles.quiet}>{t(`${namespace}.credentialsSaved`)}</p>}
          <Button type="primary" disabled={keepsStored} loading={isTesting} onClick={test}>
            {t(`${namespace}.testAndConnect`)}
          </Button>
        </div>
      )}
    </>
  );
}
