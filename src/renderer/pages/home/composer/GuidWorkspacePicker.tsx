import { Folder, FolderOpen, FolderX, X } from 'lucide-react';
import { use, useState } from 'react';
import { useTranslation } from 'react-i18next';
import { DropdownSearchSection, MenuDivider, MenuItem } from '../../../base/menus/menu.tsx';
import { type Closing, Popup } from '../../../base/menus/Popup.tsx';
import { RuntimeSelectorPill } from '../../../base/menus/RuntimeSelectorPill.tsx';
import { TextFocusContext } from '../../../base/menus/text-focus.ts';
import { useStore } from '../../../base/react/store.ts';
import { IconButton } from '../../../base/widgets/IconButton.tsx';
import {
  createWorkspaceChooser,
  getRecentWorkspaces,
  getWorkspaceName,
} from '../../../features/workspace-picker/recent-workspaces.ts';
import { changeDraft, draftStore } from './draft.ts';
import styles from './GuidInputCard.module.css';

const { choose, browse } = createWorkspaceChooser((dir) => changeDraft({ dir }));

const clear = () => changeDraft({ dir: '' });

export function GuidWorkspacePicker() {
  const { t } = useTranslation();
  const dir = useStore(draftStore, (draft) => draft.dir);
  const focusText = use(TextFocusContext);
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
        {(closing) => <WorkspaceMenu dir={dir} closing={closing} />}
      </Popup>
      {dir && (
        <IconButton
          icon={X}
          size="small"
          className={styles.round}
          label={t('guid.workspace.clearWorkspace')}
          onClick={() => {
            clear();
            focusText?.();
          }}
        />
      )}
    </>
  );
}

function WorkspaceMenu({ dir, closing }: { dir: string; closing: Closing }) {
  const { t } = useTranslation();
  const [query, setQuery] = useState('');
  const recent = getRecentWorkspaces();
  const found = recent.filter((path) => path.toLowerCase().includes(query.toLowerCase()));
  return (
    <>
      <DropdownSearchSection
        showSearch={recent.length > 0}
        query={query}
        onQueryChange={setQuery}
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
      <MenuItem icon={FolderX} isChecked={!dir} onClick={closing(clear)}>
        {t('guid.workspace.noProject')}
      </MenuItem>
    </>
  );
}
