/*
 * Draws the settings section that lists the user's MCP servers together with those of extensions,
 * and opens the dialogs that add or edit them. Both dialogs hand their drafts to save, which
 * stores them, starts a connection test and answers what was stored; the dialogs go by that answer
 * to close or stay open. The rows of the user's servers reach testing, sign-in, editing and
 * deletion through one set of actions. Sign-in states are checked again whenever the server list
 * changes.
 */
import { Plug } from 'lucide-react';
import { useEffect, useState } from 'react';
import { useTranslation } from 'react-i18next';
import type { McpServer } from '../../../common/records/mcp.ts';
import { Section } from '../../base/forms/Section.tsx';
import { dialog } from '../../base/kit/index.ts';
import { LazyBoundary, lazyView } from '../../base/react/lazy-view.ts';
import { KestScrollArea } from '../../base/widgets/KestScrollArea.tsx';
import { EmptyState, FailedState, Skeleton } from '../../base/widgets/states.tsx';
import { useMcpServerActions } from '../../state/mcp/actions.ts';
import { isBuiltinImageServer } from '../../state/mcp/catalog.ts';
import { createMcpConnectionTest } from '../../state/mcp/connection-check.ts';
import { useMcpOAuth } from '../../state/mcp/oauth.ts';
import type { McpServerDraft } from '../../state/mcp/records.ts';
import { useMcpServers } from '../../state/mcp/use-mcp-servers.ts';
import { useSafeMessageApi } from '../../state/mcp/use-safe-message-api.ts';
import { TalkToButlerButton } from '../settings-frame/TalkToButlerButton.tsx';
import { useSettingsViewMode } from '../settings-frame/view-mode.ts';
import styles from './list/list.module.css';
import { McpServerRow, type RowActions } from './list/McpServerRow.tsx';

const McpJsonImportModal = lazyView(() => import('./import/McpJsonImportModal.tsx'), 'McpJsonImportModal');
const McpOneClickImportModal = lazyView(() => import('./import/McpOneClickImportModal.tsx'), 'McpOneClickImportModal');

/**
 * A JSON dialog without an edited server adds new ones.
 */
type OpenDialog = { mode: 'json' | 'oneclick'; edited?: McpServer };

/** The user's MCP servers: to see, check, sign in to, add, edit and delete. */
export function McpServerManagement() {
  const { t } = useTranslation();
  const isPage = useSettingsViewMode() === 'page';
  const message = useSafeMessageApi();
  const { mcpServers, extensionMcpServers, isMcpServersLoading, failure, load, setMcpServers } = useMcpServers();
  const { oauthStatus, checkMultipleServers, setLoginRequired, login } = useMcpOAuth();
  const changes = useMcpServerActions(setMcpServers);
  // What a test finds out about sign-in goes to setLoginRequired, which belongs to the same hook
  // as the states shown in the rows.
  const tester = createMcpConnectionTest({ setServers: setMcpServers, message, t, onAuthKnown: setLoginRequired });
  const [opened, setOpened] = useState<OpenDialog>();
  // The built-in image server is left out of the rows, but stays in mcpServers for the sign-in
  // check and for the taken names.
  const shown = mcpServers.filter((server) => !isBuiltinImageServer(server));

  // An effect may return nothing but a cleanup function, so void drops the promise.
  useEffect(() => void checkMultipleServers(mcpServers), [checkMultipleServers, mcpServers]);

  async function save(drafts: McpServerDraft[]): Promise<McpServer[]> {
    // The store may answer one server, a list or nothing. Wrapped and flattened, a single server
    // becomes [server], a list stays as it is, and undefined becomes [].
    const saved = [(await store(drafts)) ?? []].flat();
    // Not awaited: the dialog gets its answer without waiting for the servers to respond.
    void tester.handleTestMcpConnections(saved, { notify: false });
    return saved;
  }

  function store(drafts: McpServerDraft[]) {
    const [only] = drafts;
    // One draft from the JSON dialog edits the server it was opened for, or adds a new one. The
    // batch import takes the rest: no draft, several drafts, and anything from the one-click
    // dialog, even a single draft.
    if (!only || drafts.length > 1 || opened?.mode === 'oneclick') return changes.handleBatchImportMcpServers(drafts);
    return opened?.edited ? changes.handleEditMcpServer(opened.edited, only) : changes.handleAddMcpServer(only);
  }

  async function signIn(server: McpServer): Promise<void> {
    const { success, error, isSuperseded } = await login(server);
    // A superseded attempt reports neither success nor failure, so that it can't contradict the
    // one that replaced it.
    if (isSuperseded) return;
    if (!success) return message.error(`${server.name}: ${error || t('settings.mcpOAuthLoginFailed')}`);
    message.success(`${server.name}: ${t('settings.mcpOAuthLoginSuccess')}`);
    await tester.handleTestMcpConnection(server);
  }

  // Rows of extension servers are drawn without these actions, as they are without a sign-in
  // state.
  const actions: RowActions = {
    test: (server) => void tester.handleTestMcpConnection(server),
    login: (server) => void signIn(server),
    edit: (edited) => setOpened({ mode: 'json', edited }),
    remove: ({ id, name }) =>
      dialog.confirm({
        title: `${t('settings.mcpDeleteServer')}: ${name}`,
        content: t('settings.mcpDeleteConfirm'),
        okText: t('common.confirm'),
        cancelText: t('common.cancel'),
        okButtonProps: { danger: true },
        onOk: () => changes.handleDeleteMcpServer(id),
      }),
  };

  const addButton = (
    <TalkToButlerButton
      label={t('settings.mcpAddServer')}
      chatLabel={t('settings.talkToButler.addViaChat')}
      prompt={t('settings.talkToButler.prompt.addMcp')}
      extraActions={[
        { key: 'json', label: t('settings.mcpImportFromJSON'), onClick: () => setOpened({ mode: 'json' }) },
        { key: 'oneclick', label: t('settings.mcpOneKeyImport'), onClick: () => setOpened({ mode: 'oneclick' }) },
      ]}
    />
  );
  // Unmounts the dialog. The dialogs call it after they have closed, not at the click, so that
  // they can finish closing first.
  const forget = () => setOpened(undefined);
  // Taken from the unfiltered list, so the name of the hidden built-in server counts as taken too.
  const existingServerNames = mcpServers.map(({ name }) => name);

  // Loading is shown before a failure, and a failure before the empty state. The key prefix of
  // extension rows keeps them apart from a user's server with the same id. Outside the page view
  // the list scrolls beyond a height of 360.
  return (
    <Section title={t('settings.mcpSettings')} action={addButton}>
      {isMcpServersLoading ? (
        <Skeleton />
      ) : failure ? (
        <FailedState error={failure} onRetry={load} />
      ) : shown.length + extensionMcpServers.length === 0 ? (
        <div className={styles.empty}>
          <EmptyState icon={Plug} text={t('settings.mcpNoServersFound')} />
        </div>
      ) : (
        <KestScrollArea
          disableOverflow={isPage}
          style={{ maxBlockSize: isPage ? undefined : 360, isolation: 'isolate' }}
        >
          <ul className={styles.rows}>
            {shown.map((server) => (
              <McpServerRow key={server.id} server={server} oauthStatus={oauthStatus[server.id]} actions={actions} />
            ))}
            {extensionMcpServers.map((server) => (
              <McpServerRow key={`extension:${server.id}`} server={server} />
            ))}
          </ul>
        </KestScrollArea>
      )}
      <LazyBoundary onClose={forget}>
        {opened?.mode === 'json' && (
          <McpJsonImportModal server={opened.edited} {...{ existingServerNames }} onSubmit={save} onClosed={forget} />
        )}
        {opened?.mode === 'oneclick' && (
          <McpOneClickImportModal {...{ existingServerNames }} onBatchImport={save} onClosed={forget} />
        )}
      </LazyBoundary>
    </Section>
  );
}
