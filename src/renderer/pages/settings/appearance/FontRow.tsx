/*
 * Draws the settings row in which family, weight and size of one text area are changed. The values
 * come from the theme context and go back through its setters, so the row keeps no copy of them.
 * The size has a stepper of its own, whose buttons move it by a fixed step and whose number is
 * read out through useSpokenValue. Only the reset bypasses the context and goes straight to the
 * store of font sizes.
 */
import { Minus, Plus, RotateCcw } from 'lucide-react';
import { useTranslation } from 'react-i18next';
import { SettingRow } from '../../../base/forms/Section.tsx';
import { Select } from '../../../base/kit/index.ts';
import { formatNumber } from '../../../base/language/format.ts';
import {
  DEFAULT_FONT_WEIGHT,
  FONT_SIZE_CONFIG,
  FONT_SIZE_STEP,
  FONT_WEIGHT_OPTIONS,
  type FontTarget,
  getDefaultFontSize,
} from '../../../base/theme/font-values.ts';
import { fontSizes as storedFontSizes } from '../../../base/theme/fonts.ts';
import { useThemeContext } from '../../../base/theme/ThemeProvider.tsx';
import { keepInPlace } from '../../../base/viewport/scroller.ts';
import { IconButton } from '../../../base/widgets/IconButton.tsx';
import styles from './appearance.module.css';
import { FontFamilyPicker } from './FontFamilyPicker.tsx';
import { useSpokenValue } from './use-spoken-value.ts';

/**
 * LABELS[target] relies on a key for each FontTarget, so a new target needs an entry here.
 */
const LABELS = {
  app: 'settings.fontRegionApp',
  chat: 'settings.fontRegionChat',
  markdown: 'settings.fontRegionMarkdown',
  code: 'settings.fontRegionCode',
};
/**
 * The default weight is a choice like the others in the list, but its option is drawn without a
 * fontWeight, as it names no weight to show.
 */
const WEIGHTS = [{ value: DEFAULT_FONT_WEIGHT, labelKey: 'settings.fontWeightSystemDefault' }, ...FONT_WEIGHT_OPTIONS];

/** Family, weight and size of one text area. */
export function FontRow({ target }: { target: FontTarget }) {
  const { t } = useTranslation();
  const { fontFamilies, setFontFamily, fontWeights, setFontWeight } = useThemeContext();
  // Also put in front of the name of each control: "weight" alone would sound the same in the row
  // of every text area.
  const label = t(LABELS[target]);
  return (
    <SettingRow label={label}>
      <FontFamilyPicker
        label={`${label}: ${t('settings.fontFamily')}`}
        value={fontFamilies[target]}
        onChange={(family) => setFontFamily(target, family)}
      />
      <Select
        className={styles.weight}
        prefix={<span className={styles.prefix}>{t('settings.fontWeight')}</span>}
        aria-label={`${label}: ${t('settings.fontWeight')}`}
        value={fontWeights[target]}
        options={WEIGHTS.map(({ value, labelKey }) => ({ value, label: t(labelKey) }))}
        optionRender={({ value: weight, label: name }) => (
          <span style={{ fontWeight: weight === DEFAULT_FONT_WEIGHT ? undefined : weight }}>{name}</span>
        )}
        popupMatchSelectWidth={false}
        onChange={(weight) => setFontWeight(target, weight)}
      />
      <FontSizeStepper target={target} label={`${label}: ${t('settings.fontSize')}`} />
    </SettingRow>
  );
}

/**
 * Each press computes the new size from the rendered one. The change runs inside keepInPlace
 * together with the pressed button, because a new font size can shift the layout around it.
 */
function FontSizeStepper({ target, label }: { target: FontTarget; label: string }) {
  const { t, i18n } = useTranslation();
  const { fontSizes, setFontSize } = useThemeContext();
  const size = fontSizes[target];
  // The limits belong to the target. A button is disabled once the size has reached its end.
  const limits = FONT_SIZE_CONFIG[target];
  // React's focus events bubble, so the handlers on the fieldset serve all three buttons. Moving
  // between them fires blur and then focus, which leaves the number live.
  const { buttonsProps, valueProps } = useSpokenValue();
  // The default is worked out at each render, as it takes the current app size into account; reset
  // is disabled while the size equals it.
  return (
    <fieldset className={styles.stepper} aria-label={label} {...buttonsProps}>
      <IconButton
        icon={Minus}
        label={t('settings.fontSizeDecrease')}
        disabled={size <= limits.min}
        onClick={({ currentTarget }) => keepInPlace(currentTarget, () => setFontSize(target, size - FONT_SIZE_STEP))}
      />
      <output className={styles.size} {...valueProps}>
        {formatNumber(size, i18n.language)}
      </output>
      <IconButton
        icon={Plus}
        label={t('settings.fontSizeIncrease')}
        disabled={size >= limits.max}
        onClick={({ currentTarget }) => keepInPlace(currentTarget, () => setFontSize(target, size + FONT_SIZE_STEP))}
      />
      <IconButton
        icon={RotateCcw}
        label={t('settings.fontSizeStepperReset')}
        disabled={size === getDefaultFontSize(target, fontSizes.app)}
        onClick={() => storedFontSizes.reset(target)}
      />
    </fieldset>
  );
}
