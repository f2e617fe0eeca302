import { clsx } from 'clsx';
import { useEffect, useState } from 'react';
import { useTranslation } from 'react-i18next';
import { ipcBridge } from '../../../../common/api/ipc-bridge.ts';
import type { McpServer } from '../../../../common/records/mcp.ts';
import { Alert, Button, Radio } from '../../../base/kit/index.ts';
import { Badge } from '../../../base/widgets/Badge.tsx';
import { EllipsisText } from '../../../base/widgets/EllipsisText.tsx';
import { KestSearchInput } from '../../../base/widgets/KestSearchInput.tsx';
import { KestSelect } from '../../../base/widgets/KestSelect.tsx';
import { EmptyState } from '../../../base/widgets/states.tsx';
import { McpServerManagement } from '../../../features/mcp-servers/McpServerManagement.tsx';
import { SettingsViewModeProvider } from '../../../features/settings-frame/view-mode.ts';
import { useSafeMessageApi } from '../../../state/mcp/use-safe-message-api.ts';
import parts from '../parts/parts.module.css';
import { ConnectorAvatar } from './ConnectorAvatar.tsx';
import { ConnectorPanel } from './ConnectorPanel.tsx';
import CONNECTORS from './catalog.json' with { type: 'json' };
import { type Connector, filterConnectors, getConnectorTexts, matchesConnector } from './connector.ts';

const REGION_KEYS = { all: 'allRegions', china: 'china', global: 'global' };

export function ConnectorsTab() {
  const { t } = useTranslation();
  const message = useSafeMessageApi();
  const [view, setView] = useState<'catalog' | 'installed'>('catalog');
  const [search, setSearch] = useState('');
  const [region, setRegion] = useState('all');
  const [selected, setSelected] = useState<Connector>();
  const { servers, setServers, status } = useStoredServers(view === 'catalog');
  const listed = filterConnectors(CONNECTORS, region, search);

  return (
    <div className={parts.stack}>
      <div className={parts.toolbar}>
        <Radio.Group
          optionType="button"
          buttonStyle="solid"
          value={view}
          options={[
            { value: 'catalog', label: t('settings.skillCenter.catalog') },
            { value: 'installed', label: t('settings.skillCenter.installedConnectors') },
          ]}
          onChange={({ target }) => setView(target.value)}
        />
        {view === 'catalog' && (
          <>
            <KestSearchInput
              className={parts.grow}
              value={search}
              onChange={setSearch}
              placeholder={t('settings.skillCenter.searchConnectors')}
            />
            <KestSelect
              style={{ minInlineSize: 130 }}
              aria-label={t('settings.skillCenter.region')}
              value={region}
              options={Object.entries(REGION_KEYS).map(([value, key]) => ({
                value,
                label: t(`settings.skillCenter.${key}`),
              }))}
              onChange={setRegion}
            />
          </>
        )}
      </div>
      {view === 'installed' ? (
        <SettingsViewModeProvider value="page">
          <McpServerManagement />
        </SettingsViewModeProvider>
      ) : (
        <>
          {status === 'failed' && <Alert type="error" title={t('settings.skillCenter.errors.network')} />}
          {listed.length === 0 && <EmptyState text={t('settings.skillCenter.empty')} />}
          <ul className={parts.grid}>
            {listed.map((connector) => (
              <ConnectorCard
                key={connector.id}
                connector={connector}
                isInstalled={servers.some((server) => matchesConnector(server, connector))}
                // Without the list, a connector could replace a server of the same name.
                isDisabled={status !== 'loaded'}
                onSelect={() => setSelected(connector)}
              />
            ))}
          </ul>
        </>
      )}
      {selected && (
        <ConnectorPanel
          connector={selected}
          servers={servers}
          setServers={setServers}
          message={message}
          onClose={() => setSelected(undefined)}
          onManage={() => {
            setSelected(undefined);
            setView('installed');
          }}
        />
      )}
    </div>
  );
}

/** Read anew whenever it comes to be needed, since the other view changes the servers. */
function useStoredServers(isNeeded: boolean) {
  const [servers, setServers] = useState<McpServer[]>([]);
  const [status, setStatus] = useState<'loading' | 'loaded' | 'failed'>('loading');
  useEffect(() => {
    if (!isNeeded) return;
    let isWanted = true;
    setStatus('loading');
    ipcBridge.mcpService.listServers.invoke().then(
      (stored) => {
        if (!isWanted) return;
        setServers(stored);
        setStatus('loaded');
      },
      () => isWanted && setStatus('failed'),
    );
    return () => {
      isWanted = false;
    };
  }, [isNeeded]);
  return { servers, setServers, status };
}

interface CardProps {
  connector: Connector;
  isInstalled: boolean;
  isDisabled: boolean;
  onSelect(): void;
}

function ConnectorCard({ connector, isInstalled, isDisabled, onSelect }: CardProps) {
  const { t, i18n } = useTranslation();
  const { name, region, auth } = connector;
  const access = t(auth.type === 'oauth' ? 'settings.skillCenter.accountAuth' : 'settings.skillCenter.noKey');
  return (
    <li className={parts.card} aria-label={name}>
      <div className={parts.line}>
        <ConnectorAvatar connector={connector} />
        <div className={parts.grow}>
          <EllipsisText className={parts.name}>{name}</EllipsisText>
          <p className={parts.hint}>{t(`settings.skillCenter.${region === 'china' ? 'china' : 'global'}`)}</p>
        </div>
      </div>
      <p className={parts.description} dir="auto">
        {getConnectorTexts(connector, i18n.language).description}
      </p>
      <div className={parts.line}>
        <div className={clsx(parts.line, parts.grow)}>
          <Badge>{auth.type === 'api-key' ? 'API Key' : access}</Badge>
        </div>
        <Button size="small" disabled={isDisabled} onClick={onSelect}>
          {t(isInstalled ? 'settings.skillCenter.manage' : 'settings.skillCenter.add')}
        </Button>
      </div>
    </li>
  );
}
