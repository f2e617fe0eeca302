/*
 * Offers a model choice as a pill with a popup menu, or as a pill that only explains itself in a
 * tooltip. The picker keeps no selection of its own: the label comes in as a prop and the choice
 * leaves through onSelect.
 */
import { Plus } from 'lucide-react';
import { useTranslation } from 'react-i18next';
import { Tooltip } from '../../kit/index.ts';
import { globalNavigate, MODEL_SETTINGS_PATH } from '../../routes/navigation.ts';
import { MenuDivider, MenuItem } from '../menu.tsx';
import { Popup } from '../Popup.tsx';
import { RuntimeModelMenu, type RuntimeModelMenuProps } from '../RuntimeModelMenu.tsx';
import { RuntimeSelectorPill } from '../RuntimeSelectorPill.tsx';

/**
 * Whatever the picker does not use itself is handed on to RuntimeModelMenu, so new menu props need
 * no change here.
 */
interface ModelPickerProps extends RuntimeModelMenuProps {
  label: string;
  testId: string;
  loading?: boolean;
  /** For models that come from the person's own providers. */
  offersAddModel?: boolean;
}

/** A pill that opens the list of models. */
export function ModelPicker({ label, testId, loading, offersAddModel, onSelect, ...menu }: ModelPickerProps) {
  // onSelect is kept out of the rest props because the menu gets it wrapped by the popup's closing
  // function. The disabled flag stays in them, and also reaches the popup and the pill.
  const { t } = useTranslation();
  return (
    <Popup
      label={t('common.model')}
      align="end"
      isDisabled={menu.disabled}
      renderTrigger={(trigger) => (
        <RuntimeSelectorPill
          {...trigger}
          testId={testId}
          label={label}
          loading={loading}
          aria-disabled={menu.disabled}
        />
      )}
    >
      {(closing) => (
        <>
          <RuntimeModelMenu {...menu} onSelect={closing(onSelect)} />
          {offersAddModel && (
            <>
              <MenuDivider />
              <MenuItem icon={Plus} onClick={() => globalNavigate(MODEL_SETTINGS_PATH)}>
                {t('settings.addModel')}
              </MenuItem>
            </>
          )}
        </>
      )}
    </Popup>
  );
}

/** A model that cannot be changed here. */
export function StaticModelPill({ tooltip, ...pill }: { label: string; testId: string; tooltip: string }) {
  // The tooltip opens on focus as well as on hover.
  return (
    <Tooltip title={tooltip} arrow={false} trigger={['hover', 'focus']}>
      <RuntimeSelectorPill aria-disabled {...pill} />
    </Tooltip>
  );
}
