/*
 * Shows a dialog for choosing files or folders, driven by a picker object whose store the path
 * bar, the list and the footer all read. Confirming or cancelling only records a result, which
 * hides the dialog; the caller gets it once the closing has ended. The caller can therefore remove
 * the dialog on that answer without cutting its closing short.
 */
import { useEffect, useState } from 'react';
import { useTranslation } from 'react-i18next';
import type { OpenDialogOptions } from '../../../../common/records/application.ts';
import { Button, Input } from '../../../base/kit/index.ts';
import { isDesktopApp } from '../../../base/platform/platform.ts';
import { useStore } from '../../../base/react/store.ts';
import { EllipsisText } from '../../../base/widgets/EllipsisText.tsx';
import { KestModal } from '../../../base/widgets/KestModal.tsx';
import { EntryList } from './EntryList.tsx';
import { createPicker, getParentFolder, type Picker } from './picker.ts';
import styles from './WebFsPicker.module.css';

interface WebFsPickerProps {
  options: OpenDialogOptions;
  /** Called once, when the dialog has closed; with nothing when the person cancelled. */
  onDone(paths: string[] | undefined): void;
}

export function WebFsPicker({ options, onDone }: WebFsPickerProps) {
  const { t } = useTranslation();
  // The initializer counts only for the first render, so one picker lasts as long as the dialog,
  // and later changes to the options have no effect on it.
  const [picker] = useState(() => createPicker(options));
  const [result, setResult] = useState<{ paths?: string[] }>();
  const { folder, selected } = useStore(picker.store);
  const choice = picker.getChoice();
  useEffect(() => void picker.start(), [picker]);

  // The first answer stands: a cancel that comes while the dialog closes cannot replace confirmed
  // paths. Cancelling stores an object without paths, which still counts as a result and so hides
  // the dialog.
  const finish = (paths?: string[]) => setResult((first) => first ?? { paths });
  // When the picker answers without paths, nothing is recorded and the dialog stays open.
  const confirm = () => void picker.confirm().then((paths) => paths && finish(paths));

  const renderFooter = () => (
    <>
      <div className={styles.summary} role="status" title={selected.join('\n') || folder}>
        {selected.length > 0 ? (
          t('fileSelection.webFsPicker.selectedCount', { count: selected.length })
        ) : (
          <EllipsisText dir="ltr">{folder}</EllipsisText>
        )}
      </div>
      <Button onClick={() => finish()}>{t('common.cancel')}</Button>
      <Button type="primary" disabled={!choice} onClick={confirm}>
        {t('common.confirm')}
      </Button>
    </>
  );

  return (
    <KestModal
      visible={!result}
      variant="standard"
      title={t(getTitleKey(picker))}
      style={{ width: 640 }}
      footer={{ render: renderFooter, className: styles.footer }}
      onCancel={() => finish()}
      afterClose={() => onDone(result?.paths)}
    >
      <PathBar picker={picker} />
      <EntryList picker={picker} onConfirm={confirm} />
    </KestModal>
  );
}

function PathBar({ picker }: { picker: Picker }) {
  const { t } = useTranslation();
  // A folder that is its own parent is a root, where going up is disabled. While no folder is
  // known, only loading disables it.
  const { folder, typedPath, status } = useStore(picker.store);
  return (
    <div className={styles.pathBar}>
      {/* Not while a folder loads: a button that is disabled under the keyboard loses it. */}
      <Button disabled={folder ? getParentFolder(folder) === folder : status === 'loading'} onClick={picker.goUp}>
        {t('fileSelection.webFsPicker.up')}
      </Button>
      <Input
        dir="ltr"
        spellCheck={false}
        placeholder="/path/to/folder"
        value={typedPath}
        onChange={({ target }) => picker.type(target.value)}
        onPressEnter={picker.goToTyped}
      />
      <Button onClick={picker.goToTyped}>{t('fileSelection.webFsPicker.go')}</Button>
    </div>
  );
}

/** On the desktop the folders are the person's own, not those of "the server". */
function getTitleKey({ picksFolder }: Picker): string {
  if (isDesktopApp()) return picksFolder ? 'fileSelection.selectDirectory' : 'fileSelection.selectFile';
  return picksFolder ? 'fileSelection.webFsPicker.titleDirectory' : 'fileSelection.webFsPicker.titleFile';
}
