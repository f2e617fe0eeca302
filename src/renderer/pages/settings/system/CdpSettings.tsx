import { Copy, ExternalLink } from 'lucide-react';
import { useTranslation } from 'react-i18next';
import { toastFailure } from '../../../base/forms/feedback.ts';
import { Section, SettingRow } from '../../../base/forms/Section.tsx';
import { Switch } from '../../../base/kit/index.ts';
import { openExternalUrl } from '../../../base/platform/external-link.ts';
import { IconButton } from '../../../base/widgets/IconButton.tsx';
import { copyAndTell } from '../../../features/markdown/export-text.ts';
import { RestartNotice, useAgentControl } from './agent-control.tsx';

const CLIENTS = [
  { name: 'chrome-devtools', hint: 'mcpConfigHint', args: ['chrome-devtools-mcp@latest', '--browser-url'] },
  { name: 'playwright', hint: 'playwrightMcpConfigHint', args: ['@playwright/mcp@latest', '--cdp-endpoint'] },
];

/** For developers' own tools. Only in a development run. */
export function CdpSettings() {
  const { t } = useTranslation();
  const { status, setEnabled, needsRestart } = useAgentControl('settings.cdp.configSaved', 'settings.cdp.configFailed');
  if (!status?.isDevMode) return null;
  const { configEnabled, port } = status;
  const address = configEnabled && port ? `http://127.0.0.1:${port}` : undefined;

  return (
    <Section title={t('settings.cdp.title')}>
      <SettingRow label={t('settings.cdp.enable')} description={t('settings.cdp.enableDesc')}>
        {(id) => <Switch id={id} checked={configEnabled} onChange={setEnabled} />}
      </SettingRow>
      {needsRestart && <RestartNotice text={t('settings.cdp.restartRequired')} />}
      {!configEnabled && !port && <SettingRow label={t('settings.cdp.disabledHint')} />}
      {address && (
        <>
          <SettingRow label={t('settings.cdp.currentPort')} description={<bdi>{address}</bdi>}>
            <IconButton
              icon={ExternalLink}
              label={t('settings.cdp.openInBrowser')}
              onClick={() => openExternalUrl(`${address}/json`).catch(toastFailure('messages.openLinkFailed'))}
            />
            <IconButton icon={Copy} label={t('common.copy')} onClick={() => copyAndTell(address)} />
          </SettingRow>
          <SettingRow label={t('settings.cdp.mcpConfig')} />
          {CLIENTS.map(({ name, hint, args }) => (
            <SettingRow key={name} label={name} description={t(`settings.cdp.${hint}`)}>
              <IconButton
                icon={Copy}
                label={t('settings.cdp.copyMcpConfig')}
                onClick={() => copyAndTell(toMcpConfig(name, ['-y', ...args, address]))}
              />
            </SettingRow>
          ))}
        </>
      )}
    </Section>
  );
}

function toMcpConfig(name: string, args: string[]): string {
  return JSON.stringify({ mcpServers: { [name]: { command: 'npx', args } } }, null, 2);
}
