import { Plug, Plus } from 'lucide-react';
import { use } from 'react';
import { useTranslation } from 'react-i18next';
import type { McpServerStatus } from '../../../common/records/mcp.ts';
import { Dropdown } from '../../base/kit/Dropdown.ts';
import type { MenuProps } from '../../base/kit/index.ts';
import { TextFocusContext } from '../../base/menus/text-focus.ts';
import { globalNavigate } from '../../base/navigation/navigation.ts';
import { EllipsisText } from '../../base/widgets/EllipsisText.tsx';
import { IconButton } from '../../base/widgets/IconButton.tsx';
import styles from './SendBoxAttachMenu.module.css';
import { type FileSources, useLocalFileUploadEntries } from './use-local-file-upload-entries.ts';

export function SendBoxAttachMenu({
  loadedMcpStatuses = [],
  ...sources
}: FileSources & { loadedMcpStatuses?: readonly McpServerStatus[] }) {
  const { t } = useTranslation();
  const focusText = use(TextFocusContext);
  const { entries, isUploading, hiddenFileInput } = useLocalFileUploadEntries(sources);
  const button = { icon: Plus, label: t('common.fileAttach.addFiles'), className: styles.button };
  if (entries.length === 1 && loadedMcpStatuses.length === 0) {
    const openFileSelector = () => {
      focusText?.();
      sources.openFileSelector();
    };
    return <IconButton {...button} onClick={openFileSelector} />;
  }

  const items: MenuProps['items'] = entries
    .toReversed()
    .map(({ icon: Icon, ...entry }) => ({ ...entry, icon: <Icon size={16} /> }));
  if (loadedMcpStatuses.length > 0) {
    const label = `${t('conversation.mcp.selected')} · ${loadedMcpStatuses.length}`;
    const children: MenuProps['items'] = [
      ...loadedMcpStatuses.map((server) => ({ key: server.id, label: <McpServerLine {...server} /> })),
      { type: 'divider' },
      { type: 'group', label: <p className={styles.hint}>{t('conversation.mcp.managementHint')}</p> },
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
        onOpenChange={(isOpen) => isOpen || focusText?.()}
        menu={{ items, subMenuOpenDelay: 0.1, subMenuCloseDelay: 0.15 }}
      >
        <IconButton {...button} isBusy={isUploading} aria-haspopup="menu" />
      </Dropdown>
      {hiddenFileInput}
    </>
  );
}

function McpServerLine({ name, status, reason }: McpServerStatus) {
  const { t } = useTranslation();
  return (
    <span className={styles.server} title={reason}>
      <EllipsisText>{name}</EllipsisText>
      {status !== 'loaded' && <span className={styles[status]}>{t(`conversation.mcp.status.${status}`)}</span>}
    </span>
  );
}
