import { clsx } from 'clsx';
import { ChevronLeft, ChevronRight } from 'lucide-react';
import { Fragment, useState } from 'react';
import { useTranslation } from 'react-i18next';
import { Drawer } from '../kit/index.ts';
import { StepBack } from '../navigation/StepBack.tsx';
import { EllipsisText } from '../widgets/EllipsisText.tsx';
import { IconButton } from '../widgets/IconButton.tsx';
import styles from './MobileActionSheet.module.css';
import { MenuDivider, MenuItem, MenuNote } from './menu.tsx';
import type { MobileActionSheetEntry, MobileActionSheetSubmenu } from './sheet-entries.ts';

interface MobileActionSheetProps {
  open: boolean;
  onClose(): void;
  title: string;
  entries: MobileActionSheetEntry[];
}

const DRAWER_STYLES = { wrapper: { height: 'auto', boxShadow: 'none' }, body: { padding: 0 } };

/** On a phone, takes the place of the menus of a composer's tool bar. */
export function MobileActionSheet({ open, onClose, title, entries }: MobileActionSheetProps) {
  const [openKey, setOpenKey] = useState<string>();
  const [cameBack, setCameBack] = useState(false);
  const [wasOpen, setWasOpen] = useState(open);
  if (open !== wasOpen) {
    setWasOpen(open);
    if (open) {
      setOpenKey(undefined);
      setCameBack(false);
    }
  }
  // Looked up at each render, so that its marks follow the choices.
  const submenu = entries.find(({ key }) => key === openKey)?.submenu;

  function activate(entry: MobileActionSheetEntry): void {
    if (entry.submenu) {
      setOpenKey(entry.key);
    } else {
      entry.onClick?.();
      onClose();
    }
  }

  function goBack(): void {
    setOpenKey(undefined);
    setCameBack(true);
  }

  return (
    <>
      {open && <StepBack onBack={submenu ? goBack : onClose} />}
      <Drawer
        open={open}
        onClose={onClose}
        placement="bottom"
        closable={false}
        destroyOnHidden
        aria-label={title}
        className={styles.sheet}
        styles={DRAWER_STYLES}
      >
        <div className={styles.handle} />
        {submenu ? (
          <SubmenuPane submenu={submenu} onBack={goBack} onClose={onClose} />
        ) : (
          <div className={clsx(styles.pane, cameBack && styles.returning)}>
            <h2 className={styles.title}>{title}</h2>
            <div role="menu" className={styles.list}>
              {entries.map((entry, index) => (
                <Fragment key={entry.key}>
                  {entry.dividerBefore && index > 0 && <MenuDivider />}
                  <EntryRow entry={entry} onClick={() => activate(entry)} />
                </Fragment>
              ))}
            </div>
          </div>
        )}
      </Drawer>
    </>
  );
}

function EntryRow({ entry, onClick }: { entry: MobileActionSheetEntry; onClick(): void }) {
  return (
    <MenuItem
      className={styles.row}
      data-testid={`mobile-action-sheet-${entry.key}`}
      leading={entry.icon && <span className={clsx(styles.icon, entry.variant && styles.muted)}>{entry.icon}</span>}
      description={entry.description}
      disabled={entry.disabled}
      onClick={onClick}
      trailing={
        <>
          {entry.meta && <EllipsisText className={styles.meta}>{entry.meta}</EllipsisText>}
          {entry.submenu && <ChevronRight className={styles.chevron} aria-hidden />}
        </>
      }
    >
      {entry.label}
    </MenuItem>
  );
}

function SubmenuPane(props: { submenu: MobileActionSheetSubmenu; onBack(): void; onClose(): void }) {
  const { title, options, onSelect, emptyText, selectable = true, multiSelect } = props.submenu;
  const { t } = useTranslation();

  function choose(key: string): void {
    onSelect(key);
    if (multiSelect) return;
    if (selectable) props.onBack();
    else props.onClose();
  }

  return (
    <div className={clsx(styles.pane, styles.entering)}>
      <div className={styles.bar}>
        <IconButton
          icon={ChevronLeft}
          label={t('common.goBack')}
          tooltip={null}
          isMirrored
          autoFocus
          onClick={props.onBack}
        />
        <h2 className={styles.title}>{title}</h2>
      </div>
      <div role="menu" className={styles.list}>
        {options.length === 0 && <MenuNote>{emptyText}</MenuNote>}
        {options.map(({ key, label, description, active = false }) => (
          <MenuItem
            key={key}
            className={styles.row}
            data-testid={`mobile-action-sheet-option-${key}`}
            description={description}
            isChecked={selectable || multiSelect ? active : undefined}
            isMultiple={multiSelect}
            onClick={() => choose(key)}
          >
            {label}
          </MenuItem>
        ))}
      </div>
    </div>
  );
}
