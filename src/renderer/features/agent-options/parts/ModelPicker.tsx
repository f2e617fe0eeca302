/*
 * Puts the pill that names the current model on screen in two forms: one opens a popup with the
 * menu of models, the other only shows the name and explains itself in a tooltip. The popup form
 * hands its menu props through to `RuntimeModelMenu` and wraps `onSelect` with the popup's
 * `closing` helper. A way to add a model can follow below the list.
 */
import { Plus } from 'lucide-react';
import { useTranslation } from 'react-i18next';
import { Tooltip } from '../../../base/kit/index.ts';
import { MenuDivider, MenuItem } from '../../../base/menus/menu.tsx';
import { Popup } from '../../../base/menus/Popup.tsx';
import { RuntimeSelectorPill } from '../../../base/menus/RuntimeSelectorPill.tsx';
import { ADD_MODEL_PATH, globalNavigate } from '../../../base/navigation/navigation.ts';
import { RuntimeModelMenu, type RuntimeModelMenuProps } from '../RuntimeModelMenu.tsx';

/**
 * Props not named here go to the menu as they are. `disabled` among them also governs the popup
 * and the pill.
 */
interface ModelPickerProps extends RuntimeModelMenuProps {
  label: string;
  testId: string;
  /**
   * Reaches the pill alone. A caller that wants the popup shut while loading must set `disabled`
   * as well.
   */
  loading?: boolean;
  /** For models that come from the person's own providers. */
  offersAddModel?: boolean;
}

/** A pill that opens the list of models. */
export function ModelPicker({ label, testId, loading, offersAddModel, onSelect, ...menu }: ModelPickerProps) {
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
              <MenuItem icon={Plus} onClick={() => globalNavigate(ADD_MODEL_PATH)}>
                {t('settings.addModel')}
              </MenuItem>
            </>
          )}
        </>
      )}
    </Popup>
  );
}

interface StaticModelPillProps {
  label: string;
  testId: string;
  tooltip: string;
  loading?: boolean;
  /**
   * Without it the pill is marked as disabled for assistive technology.
   */
  onClick?(): void;
}

/** A model that cannot be changed here. */
export function StaticModelPill({ tooltip, ...pill }: StaticModelPillProps) {
  return (
    <Tooltip title={tooltip} arrow={false} trigger={['hover', 'focus']}>
      <RuntimeSelectorPill aria-disabled={!pill.onClick} {...pill} />
    </Tooltip>
  );
}
