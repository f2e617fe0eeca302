import { ExternalLink } from 'lucide-react';
import { useEffect, useRef, useState } from 'react';
import { useTranslation } from 'react-i18next';
import { type McpServer, toMcpNameKey } from '../../../../common/records/mcp.ts';
import { Field } from '../../../base/forms/Field.tsx';
import { toastFailure } from '../../../base/forms/feedback.ts';
import { Alert, Button } from '../../../base/kit/index.ts';
import { openExternalUrl } from '../../../base/platform/external-link.ts';
import { SecretInput } from '../../../base/widgets/SecretInput.tsx';
import { useMcpServerActions } from '../../../state/mcp/actions.ts';
import { createMcpConnectionTest, type Notices } from '../../../state/mcp/connection-check.ts';
import { useMcpOAuth } from '../../../state/mcp/oauth.ts';
import type { SetMcpServers } from '../../../state/mcp/records.ts';
import parts from '../parts/parts.module.css';
import { SidePanel } from '../parts/SidePanel.tsx';
import { buildConnectorMcpServer, type Connector, getConnectorTexts, matchesConnector } from './connector.ts';

const KEY_LABEL = 'API Key / Token';

interface Props {
  connector: Connector;
  servers: readonly McpServer[];
  setServers: SetMcpServers;
  /** The tab's, which outlasts this panel. */
  message: Notices;
  onClose(): void;
  onManage(): void;
}

export function ConnectorPanel({ connector, servers, setServers, message, onClose, onManage }: Props) {
  const { t, i18n } = useTranslation();
  const { handleAddMcpServer } = useMcpServerActions(setServers);
  const { login } = useMcpOAuth();
  const [credential, setCredential] = useState('');
  const [errorKey, setErrorKey] = useState<string>();
  const [isConnecting, setConnecting] = useState(false);
  const [isSigningIn, setSigningIn] = useState(false);
  const isOpen = useRef(false);
  useEffect(() => {
    isOpen.current = true;
    return () => {
      isOpen.current = false;
    };
  }, []);
  const installed = servers.find((server) => matchesConnector(server, connector));
  const needsKey = connector.auth.type === 'api-key' && !installed;
  const canConnect = !isConnecting && !(needsKey && credential.trim() === '');
  const { description, requirements } = getConnectorTexts(connector, i18n.language);

  /** Answers the key of what went wrong, if anything did before the check. */
  async function saveAndCheck(): Promise<string | undefined> {
    const isNameTaken = servers.some(({ name }) => toMcpNameKey(name) === toMcpNameKey(connector.name));
    if (!installed && isNameTaken) return 'errors.conflict';
    const server = installed ?? (await handleAddMcpServer(buildConnectorMcpServer(connector, credential)));
    if (!server) return 'errors.install';
    setCredential('');
    if (connector.auth.type === 'oauth') {
      setSigningIn(true);
      const { success } = await login(server);
      setSigningIn(false);
      if (!success) return 'authFailed';
    }
    await createMcpConnectionTest({ setServers, message, t }).handleTestMcpConnection(server);
    return undefined;
  }

  async function connect(): Promise<void> {
    if (!canConnect) return;
    setConnecting(true);
    setErrorKey(undefined);
    const failure = await saveAndCheck().catch(() => 'errors.install');
    setConnecting(false);
    if (failure) setErrorKey(failure);
    else if (isOpen.current) onManage();
  }

  const buttons = (
    <>
      {installed && <Button onClick={onManage}>{t('settings.skillCenter.manage')}</Button>}
      <Button type="primary" disabled={!canConnect} loading={isConnecting} onClick={() => void connect()}>
        {t('settings.skillCenter.connect')}
      </Button>
    </>
  );
  // A sign-in that was given up in the browser must not hold the page until its time is over.
  const isBusy = isConnecting && !isSigningIn;
  return (
    <SidePanel title={connector.name} widthPx={560} isBusy={isBusy} buttons={buttons} onClose={onClose}>
      <p dir="auto">{description}</p>
      <p className={parts.hint} dir="auto">
        {requirements}
      </p>
      <div>
        <Button
          size="small"
          icon={<ExternalLink size={14} />}
          onClick={() => openExternalUrl(connector.homepage).catch(toastFailure('common.failed'))}
        >
          {t('settings.skillCenter.website')}
        </Button>
      </div>
      {needsKey && (
        <Field label={KEY_LABEL}>
          {(control) => (
            <SecretInput
              {...control}
              placeholder={KEY_LABEL}
              value={credential}
              onChange={({ target }) => setCredential(target.value)}
              onPressEnter={() => void connect()}
            />
          )}
        </Field>
      )}
      {errorKey && <Alert type="error" title={t(`settings.skillCenter.${errorKey}`)} />}
    </SidePanel>
  );
}
