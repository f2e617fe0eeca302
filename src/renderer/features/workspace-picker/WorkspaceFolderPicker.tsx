/*
 * Shows the chosen folder as a button and lets the user pick another one. With remembered folders
 * the button opens a popup that lists them; without any it goes straight to the system's folder
 * dialog. Both ways end in the chooser from `recent-workspaces.ts`, which stores the path and then
 * calls `onChange`. The value itself belongs to the parent.
 */
import { clsx } from 'clsx';
import { ChevronDown, Folder, FolderOpen, X } from 'lucide-react';
import type { ComponentProps } from 'react';
import { useTranslation } from 'react-i18next';
import { MenuDivider, MenuHeading, MenuItem } from '../../base/menus/menu.tsx';
import { Popup } from '../../base/menus/Popup.tsx';
import { EllipsisText } from '../../base/widgets/EllipsisText.tsx';
import { IconButton } from '../../base/widgets/IconButton.tsx';
import { createWorkspaceChooser, getRecentWorkspaces, getWorkspaceName } from './recent-workspaces.ts';
import styles from './WorkspaceFolderPicker.module.css';

interface WorkspaceFolderPickerProps {
  value: string;
  onChange(path: string): void;
  /**
   * When it is left out, clearing calls `onChange` with an empty string, so such a parent must
   * accept that as "no folder".
   */
  onClear?(): void;
  placeholder: string;
  recentLabel: string;
  chooseDifferentLabel: string;
  /**
   * Gives a form its own list of recent folders. Without it the shared default list is used.
   */
  recentStorageKey?: string;
  triggerTestId?: string;
  menuTestId?: string;
}

/** The field of a form in which a working folder is chosen. */
export function WorkspaceFolderPicker(props: WorkspaceFolderPickerProps) {
  const { value, onChange, onClear = () => onChange(''), recentLabel, recentStorageKey } = props;
  const { t } = useTranslation();
  const { choose, browse } = createWorkspaceChooser(onChange, recentStorageKey);
  // Read from storage on each render and not subscribed to, so a folder added elsewhere shows up
  // only with the next render.
  const recent = getRecentWorkspaces(recentStorageKey);

  // Serves both as a plain button and as the popup's trigger. The passed props are spread last, so
  // they win over the ones set here. The label shows only the folder's name, and the title holds
  // the full path.
  const renderField = (button: ComponentProps<'button'>) => (
    <button type="button" className={styles.field} title={value} data-testid={props.triggerTestId} {...button}>
      <Folder aria-hidden />
      <EllipsisText className={clsx(styles.text, value && styles.chosen)}>
        {value ? getWorkspaceName(value) : props.placeholder}
      </EllipsisText>
      <ChevronDown className={clsx(value && styles.covered)} aria-hidden />
    </button>
  );

  // The clear button is a sibling of the field and not its child, since a button inside a button
  // is not valid HTML. `closing` wraps the handlers of the menu entries.
  return (
    <div className={styles.picker}>
      {recent.length === 0 ? (
        renderField({ onClick: browse })
      ) : (
        <Popup label={recentLabel} side="bottom" testId={props.menuTestId} renderTrigger={renderField}>
          {(closing) => (
            <>
              <MenuHeading>{recentLabel}</MenuHeading>
              {recent.map((path) => (
                <MenuItem
                  key={path}
                  icon={Folder}
                  description={path}
                  isChecked={path === value}
                  onClick={closing(() => choose(path))}
                >
                  {getWorkspaceName(path)}
                </MenuItem>
              ))}
              <MenuDivider />
              <MenuItem icon={FolderOpen} onClick={closing(browse)}>
                {props.chooseDifferentLabel}
              </MenuItem>
            </>
          )}
        </Popup>
      )}
      {value && (
        <IconButton icon={X} size="small" label={t('common.clear')} className={styles.clear} onClick={onClear} />
      )}
    </div>
  );
}
