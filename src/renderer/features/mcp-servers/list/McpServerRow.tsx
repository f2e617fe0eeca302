import { ChevronRight, Circle, CircleCheck, CircleX, Ellipsis, LogIn, RefreshCw, Triangle } from 'lucide-react';
import { useState } from 'react';
import { useTranslation } from 'react-i18next';
import { brandDisplayText } from '../../../../common/backend-client/brand.ts';
import type { McpServer, McpToolInfo } from '../../../../common/records/mcp.ts';
import { Dropdown } from '../../../base/kit/Dropdown.ts';
import { Button, Popover, Tooltip } from '../../../base/kit/index.ts';
import { useArmed } from '../../../base/react/armed.ts';
import { EllipsisText } from '../../../base/widgets/EllipsisText.tsx';
import { IconButton } from '../../../base/widgets/IconButton.tsx';
import { Spinner } from '../../../base/widgets/Spinner.tsx';
import type { McpOAuthStatus } from '../../../state/mcp/oauth.ts';
import { FeedbackButton } from '../../feedback/FeedbackButton.tsx';
import styles from './list.module.css';
import { buildMcpCheckSummary, getMcpStatus } from './status.ts';

const STATUS_ICONS = { busy: Spinner, failed: CircleX, login: Triangle, passed: CircleCheck, untested: Circle };

export type RowActions = Record<'test' | 'login' | 'edit' | 'remove', (server: McpServer) => void>;

interface RowProps {
  server: McpServer;
  oauthStatus?: McpOAuthStatus;
  /** A row without them is read-only. */
  actions?: RowActions;
}

export function McpServerRow({ server, oauthStatus, actions }: RowProps) {
  const [isUnfolded, setUnfolded] = useState(false);
  const name = brandDisplayText(server.name);
  return (
    <li className={styles.row} aria-label={name}>
      <div className={styles.header}>
        <button
          type="button"
          className={styles.name}
          aria-expanded={isUnfolded}
          onClick={() => setUnfolded(!isUnfolded)}
        >
          <ChevronRight size={16} aria-hidden />
          <EllipsisText>{name}</EllipsisText>
        </button>
        <StatusMark server={server} oauthStatus={oauthStatus} />
        {server.last_test_status === 'error' && <FeedbackButton module="mcp-tools" className={styles.feedback} />}
        {actions && <RowButtons server={server} oauthStatus={oauthStatus} actions={actions} />}
      </div>
      {isUnfolded && <McpServerToolList tools={server.tools ?? []} />}
    </li>
  );
}

function StatusMark({ server, oauthStatus }: RowProps) {
  const { t, i18n } = useTranslation();
  const { kind, label } = getMcpStatus(server, oauthStatus, t);
  const summary = buildMcpCheckSummary(server, i18n.language, t);
  const Icon = STATUS_ICONS[kind];
  const mark = (
    <button type="button" className={styles.status} data-kind={kind} aria-label={label}>
      <Icon size={16} aria-hidden />
    </button>
  );
  if (!summary) {
    return (
      <Tooltip title={label} trigger={['hover', 'focus']}>
        {mark}
      </Tooltip>
    );
  }
  const content = (
    <div className={styles.summary}>
      {summary.lines.map((line) => (
        <p key={line}>{line}</p>
      ))}
      {summary.note && <p className={styles.muted}>{summary.note}</p>}
    </div>
  );
  return (
    <Popover title={summary.heading} content={content} trigger={['hover', 'focus']}>
      {mark}
    </Popover>
  );
}

function RowButtons({ server, oauthStatus, actions }: RowProps & { actions: RowActions }) {
  const { t } = useTranslation();
  const isLoggingIn = oauthStatus?.isLoggingIn ?? false;
  const arm = useArmed(String(isLoggingIn));
  const items = [
    { key: 'edit', label: t('settings.mcpEditServer'), onClick: () => actions.edit(server) },
    { key: 'delete', label: t('settings.mcpDeleteServer'), danger: true, onClick: () => actions.remove(server) },
  ];
  return (
    <div className={styles.buttons}>
      {!server.builtin && (
        <Dropdown trigger={['click']} placement="bottomRight" menu={{ items }}>
          <IconButton icon={Ellipsis} label={t('common.more')} className={styles.more} aria-haspopup="menu" />
        </Dropdown>
      )}
      {oauthStatus?.needsLogin && server.transport.type !== 'stdio' ? (
        <Button
          type="primary"
          size="small"
          icon={isLoggingIn ? <Spinner size={14} /> : <LogIn size={14} />}
          aria-busy={isLoggingIn}
          // Also while it waits: whoever has closed the browser's page can only begin again here.
          {...arm(() => actions.login(server))}
        >
          {t('settings.mcpLogin')}
        </Button>
      ) : (
        <IconButton
          icon={RefreshCw}
          label={t('settings.mcpTestConnection')}
          isBusy={server.last_test_status === 'testing'}
          onClick={() => actions.test(server)}
        />
      )}
    </div>
  );
}

function McpServerToolList({ tools }: { tools: readonly McpToolInfo[] }) {
  const { t } = useTranslation();
  if (tools.length === 0) return null;
  return (
    <ul className={styles.tools}>
      {tools.map(({ name, description }) => (
        <li key={name}>
          <EllipsisText className={styles.tool}>{name}</EllipsisText>
          <EllipsisText className={styles.muted} dir="auto">
            {description || t('settings.mcpNoDescription')}
          </EllipsisText>
        </li>
      ))}
    </ul>
  );
}
