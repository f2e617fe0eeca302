import { Plug, Plus } from 'lucide-react';
import { useTranslation } from 'react-i18next';
import type { McpServerStatus } from '../../../common/records/mcp.ts';
import { Dropdown } from '../../base/kit/Dropdown.ts';
import type { MenuProps } from '../../base/kit/index.ts';
import { globalNavigate } from '../../base/navigation/navigation.ts';
import { EllipsisText } from '../../base/widgets/EllipsisText.tsx';
import { IconButton } from '../../base/widgets/IconButton.tsx';
import { describeSessionStatus } from '../../state/mcp/session-status.ts';
import styles from './SendBoxAttachMenu.module.css';
import { type FileSources, useLocalFileUploadEntries } from './use-local-file-upload-entries.ts';

export function SendBoxAttachMenu({
  loadedMcpStatuses = [],
  ...sources
}: FileSources & { loadedMcpStatuses?: readonly McpServerStatus[] }) {
  const { t } = useTranslation();
  const { entries, isUploading, hiddenFileInput } = useLocalFileUploadEntries(sources);
  const button = { icon: Plus, label: t('common.fileAttach.addFiles'), className: styles.button };
  if (entries.length === 1 && loadedMcpStatuses.length === 0) {
    return <IconButton {...button} onClick={sources.openFileSelector} />;
  }

  const items: MenuProps['items'] = entries
    .toReversed()
    .map(({ icon: Icon, ...entry }) => ({ ...entry, icon: <Icon size={16} /> }));
  if (loadedMcpStatuses.length > 0) {
    const label = `${t('conversation.mcp.selected')} · ${loadedMcpStatuses.length}`;
    const hint = {
      type: 'group',
      label: <p className={styles.hint}>{t('conversation.mcp.managementHint')}</p>,
    } as const;
    const children: MenuProps['items'] = [
      ...loadedMcpStatuses.map((server) => ({ key: server.id, label: <McpServerLine {...server} /> })),
      { type: 'divider' },
      // It blames the configuration, which is not at fault when a sign-in is missing.
      ...(loadedMcpStatuses.some(({ needs_auth }) => needs_auth) ? [] : [hint]),
      { key: 'settings', label: t('conversation.mcp.openSettings'), onClick: () => globalNavigate('/settings/tools') },
    ];
    items.unshift({ key: 'mcp', icon: <Plug size={16} />, label, children }, { type: 'divider' });
  }

  return (
    <>
      <Dropdown
        trigger={['click']}
        placement="topLeft"
        disabled={isUploading}
        // Kept, it would open on the item of the submenu that was chosen last, where the keyboard cannot go.
        destroyOnHidden
        menu={{ items, subMenuOpenDelay: 0.1, subMenuCloseDelay: 0.15 }}
      >
        <IconButton {...button} isBusy={isUploading} aria-haspopup="menu" />
      </Dropdown>
      {hiddenFileInput}
    </>
  );
}

function McpServerLine(server: McpServerStatus) {
  const { t } = useTranslation();
  const trouble = describeSessionStatus(server, t);
  return (
    <span className={styles.server} title={server.reason}>
      <EllipsisText>{server.name}</EllipsisText>
      {trouble && <span className={styles[server.status]}>{trouble}</span>}
    </span>
  );
}
