import { File, Folder } from 'lucide-react';
import { useState } from 'react';
import { useTranslation } from 'react-i18next';
import useSWR from 'swr';
import { ipcBridge } from '../../../../common/api/ipc-bridge.ts';
import type { SkillFileNode } from '../../../../common/api/skill-files.ts';
import { LazyBoundary, lazyView } from '../../../base/react/lazy-view.ts';
import { toggled } from '../../../base/values/toggled.ts';
import { EllipsisText } from '../../../base/widgets/EllipsisText.tsx';
import { EmptyState, FailedState, LoadingState } from '../../../base/widgets/states.tsx';
import { TreeChevron, TreeList } from '../../../base/widgets/TreeList.tsx';
import styles from './detail.module.css';
import { findInitialSkillFile, findLinkedFile, joinSkillFilePath, skillDirectoryOf, toFileRows } from './file-tree.ts';

const CodeEditor = lazyView(() => import('../../../features/code-editor/CodeEditor.tsx'), 'CodeEditor');
const MarkdownDocument = lazyView(() => import('../../../features/markdown/MarkdownDocument.tsx'), 'MarkdownDocument');

// Always read anew: the skill may have been replaced a moment ago.
const fetchOptions = (failure: string) => ({
  dedupingInterval: 0,
  shouldRetryOnError: false,
  onError: (error: unknown) => console.error(`[SkillFileBrowser] ${failure}`, error),
});

export function SkillFileBrowser({ location }: { location: string }) {
  const { t } = useTranslation();
  const [chosen, setChosen] = useState<string>();
  const [openFolders, setOpenFolders] = useState<string[]>([]);
  const list = () => ipcBridge.fs.listSkillFiles.invoke({ skill_location: location });
  const {
    data: tree,
    error,
    mutate,
  } = useSWR(['skill.files', location], list, fetchOptions('Failed to list skill files:'));
  if (error) return <FailedState title={t('settings.skillsHub.detailFilesError')} onRetry={() => void mutate()} />;
  if (!tree) return <LoadingState />;

  const path = chosen ?? findInitialSkillFile(tree);
  function open(file: string): void {
    const parts = file.split('/');
    const folders = parts.slice(1).map((_, index) => parts.slice(0, index + 1).join('/'));
    setOpenFolders([...new Set([...openFolders, ...folders])]);
    setChosen(file);
  }
  const toggle = ({ key }: { key: string }) => setOpenFolders(toggled(openFolders, key));
  return (
    <div className={styles.browser}>
      <div className={styles.tree}>
        <TreeList
          label={t('settings.skillsHub.detailFilesTitle')}
          rows={toFileRows(tree, (folder) => openFolders.includes(folder))}
          selectedKey={path}
          onToggle={(row) => toggle(row)}
          onActivate={(row) => (row.isExpanded === undefined ? setChosen(row.key) : toggle(row))}
          renderRow={({ name, isExpanded }) => (
            <>
              <TreeChevron isExpanded={isExpanded} />
              {isExpanded === undefined ? <File size={16} aria-hidden /> : <Folder size={16} aria-hidden />}
              <EllipsisText>{name}</EllipsisText>
            </>
          )}
        />
      </div>
      <div className={styles.viewer}>
        <EllipsisText className={styles.path}>{path}</EllipsisText>
        {path === undefined ? (
          <EmptyState icon={File} text="" />
        ) : (
          <LazyBoundary fallback={<LoadingState />}>
            <SkillFile key={path} {...{ tree, location, path }} onOpen={open} />
          </LazyBoundary>
        )}
      </div>
    </div>
  );
}

interface SkillFileProps {
  tree: SkillFileNode[];
  location: string;
  path: string;
  onOpen(path: string): void;
}

function SkillFile({ tree, location, path, onOpen }: SkillFileProps) {
  const { t } = useTranslation();
  const read = () => ipcBridge.fs.readSkillFile.invoke({ skill_location: location, relative_path: path });
  const { data: text, error } = useSWR(
    ['skill.file', location, path],
    read,
    fetchOptions('Failed to read skill file:'),
  );
  if (error) return <FailedState title={t('settings.skillsHub.detailFilesError')} error={error} />;
  if (text === undefined) return <LoadingState />;
  if (!path.toLowerCase().endsWith('.md')) return <CodeEditor readOnly fileName={path} value={text} />;
  const directory = skillDirectoryOf(location);
  function findNeighbour(address: string) {
    const file = findLinkedFile(tree, { directory, path, address });
    return file === undefined ? undefined : () => onOpen(file);
  }
  return (
    <div className={styles.document}>
      <MarkdownDocument
        findNeighbour={findNeighbour}
        content={fenceFrontMatter(text)}
        file_path={joinSkillFilePath(directory, path)}
        workspace={directory}
      />
    </div>
  );
}

/** As Markdown, front matter would read as a rule and a large heading. */
function fenceFrontMatter(text: string): string {
  return text.replace(/^\uFEFF?---\r?\n(.*?\n)---(?=\r?\n|$)/s, '````yaml\n$1````');
}
