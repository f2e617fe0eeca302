import { Plus } from 'lucide-react';
import { useState } from 'react';
import { useTranslation } from 'react-i18next';
import { DropdownSearchSection, MenuDivider, MenuHeading, MenuItem } from '../../../base/menus/menu.tsx';
import { Popup } from '../../../base/menus/Popup.tsx';
import { LazyBoundary, lazyView } from '../../../base/react/lazy-view.ts';
import { useIsMobile } from '../../../base/viewport/layout-context.ts';
import { IconButton } from '../../../base/widgets/IconButton.tsx';
import { MODEL_SEARCH_THRESHOLD } from '../../../features/agent-options/model-menu.ts';
import { useLocalFileUploadEntries } from '../../../features/composer/use-local-file-upload-entries.ts';
import type { DroppedFileInfo } from '../../../state/uploads/upload-file.ts';
import type { GuidChoices } from '../choices/use-guid-choices.ts';
import styles from './GuidInputCard.module.css';
import { describeTools } from './mcp-wording.ts';

const GuidActionSheet = lazyView(() => import('./GuidActionSheet.tsx'), 'GuidActionSheet');

interface GuidAddMenuProps {
  conversationId: string;
  choices: GuidChoices;
  onPickFiles(): void;
  onUploaded(files: DroppedFileInfo[]): void;
}

/** The plus button: files and MCP servers, and on a phone all the other choices too. */
export function GuidAddMenu({ conversationId, choices, onPickFiles, onUploaded }: GuidAddMenuProps) {
  const { t } = useTranslation();
  const isMobile = useIsMobile();
  // Undefined until the sheet's code is first needed.
  const [isSheetOpen, setSheetOpen] = useState<boolean>();
  const { entries, isUploading, hiddenFileInput } = useLocalFileUploadEntries({
    conversationId,
    openFileSelector: onPickFiles,
    onLocalFilesAdded: onUploaded,
  });
  const label = t(isMobile ? 'common.more' : 'common.add');
  const button = { icon: Plus, label, className: styles.round, isBusy: isUploading, 'data-testid': 'guid-add-menu' };

  return (
    <>
      {isMobile ? (
        <IconButton {...button} aria-haspopup="dialog" onClick={() => setSheetOpen(true)} />
      ) : (
        <Popup
          label={label}
          isDisabled={isUploading}
          renderTrigger={(trigger) => <IconButton {...button} {...trigger} />}
        >
          {(closing) => (
            <>
              {entries.map((entry) => (
                <MenuItem key={entry.key} icon={entry.icon} onClick={closing(() => entry.onClick())}>
                  {entry.label}
                </MenuItem>
              ))}
              {choices.mcpServers.length > 0 && <McpServerSection choices={choices} />}
            </>
          )}
        </Popup>
      )}
      {isMobile && isSheetOpen !== undefined && (
        <LazyBoundary onClose={() => setSheetOpen(undefined)}>
          <GuidActionSheet
            open={isSheetOpen}
            onClose={() => setSheetOpen(false)}
            choices={choices}
            fileEntries={entries}
          />
        </LazyBoundary>
      )}
      {hiddenFileInput}
    </>
  );
}

function McpServerSection({ choices: { mcpServers, mcpIds, toggleMcpServer } }: { choices: GuidChoices }) {
  const { t } = useTranslation();
  const [query, setQuery] = useState('');
  const found = mcpServers.filter(({ name }) => name.toLowerCase().includes(query.toLowerCase()));
  return (
    <>
      <MenuDivider />
      <MenuHeading>{`${t('mcp.label')} (${mcpIds.length}/${mcpServers.length})`}</MenuHeading>
      <DropdownSearchSection
        showSearch={mcpServers.length > MODEL_SEARCH_THRESHOLD}
        query={query}
        onQueryChange={setQuery}
        placeholder={t('mcp.searchServers')}
        isEmpty={found.length === 0}
        emptyText={t('mcp.noServersFound')}
      >
        {found.map((server) => (
          <MenuItem
            key={server.id}
            isMultiple
            isChecked={mcpIds.includes(server.id)}
            description={describeTools(server, t)}
            onClick={() => toggleMcpServer(server.id)}
          >
            {server.name}
          </MenuItem>
        ))}
      </DropdownSearchSection>
    </>
  );
}
