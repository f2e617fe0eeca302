import { Folder, FolderOpen, FolderX, X } from 'lucide-react';
import { useState } from 'react';
import { useTranslation } from 'react-i18next';
import { foldName } from '../../../../common/fold-name.ts';
import { DropdownSearchSection, MenuDivider, MenuItem } from '../../../base/menus/menu.tsx';
import { type Closing, Popup } from '../../../base/menus/Popup.tsx';
import { RuntimeSelectorPill } from '../../../base/menus/RuntimeSelectorPill.tsx';
import { IconButton } from '../../../base/widgets/IconButton.tsx';
import {
  createWorkspaceChooser,
  getRecentWorkspaces,
  getWorkspaceName,
} from '../../../features/workspace-picker/recent-workspaces.ts';
import { changeChat, type NewChat } from '../new-chats.ts';
import styles from './GuidInputCard.module.css';

export function GuidWorkspacePicker({ chat: { id, dir } }: { chat: NewChat }) {
  const { t } = useTranslation();
  const setDir = (next: string) => changeChat(id, () => ({ dir: next }));
  return (
    <>
      <Popup
        label={t('guid.workspace.specifyWorkspace')}
        renderTrigger={(trigger) => (
          <RuntimeSelectorPill
            {...trigger}
            testId="guid-workspace-picker"
            title={dir}
            leading={<Folder aria-hidden />}
            label={dir ? getWorkspaceName(dir) : t('guid.workspace.rezuInProject')}
          />
        )}
      >
        {(closing) => <WorkspaceMenu dir={dir} setDir={setDir} closing={closing} />}
      </Popup>
      {dir && (
        <IconButton
          icon={X}
          size="small"
          className={styles.round}
          label={t('guid.workspace.clearWorkspace')}
          onClick={() => setDir('')}
        />
      )}
    </>
  );
}

function WorkspaceMenu({ dir, setDir, closing }: { dir: string; setDir(dir: string): void; closing: Closing }) {
  const { t } = useTranslation();
  const { choose, browse } = createWorkspaceChooser(setDir);
  const [query, setQuery] = useState('');
  const recent = getRecentWorkspaces();
  const found = recent.filter((path) => foldName(path).includes(foldName(query)));
  return (
    <>
      <DropdownSearchSection
        showSearch={recent.length > 0}
        query={query}
        onQueryChange={setQuery}
        onEnter={() => query.trim() && found[0] && closing(choose)(found[0])}
        placeholder={t('guid.workspace.searchPlaceholder')}
      >
        {found.map((path) => (
          <MenuItem
            key={path}
            icon={Folder}
            title={path}
            isChecked={path === dir}
            onClick={closing(() => choose(path))}
          >
            {getWorkspaceName(path)}
          </MenuItem>
        ))}
      </DropdownSearchSection>
      {found.length > 0 && <MenuDivider />}
      <MenuItem icon={FolderOpen} onClick={closing(browse)}>
        {t('team.create.chooseDifferentFolder')}
      </MenuItem>
      <MenuItem icon={FolderX} isChecked={!dir} onClick={closing(() => setDir(''))}>
        {t('guid.workspace.noProject')}
      </MenuItem>
    </>
  );
}
