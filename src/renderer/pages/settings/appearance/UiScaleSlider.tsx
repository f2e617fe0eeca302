/*
 * Changes the scale of the interface by a slider, two step buttons and a reset. During a drag only
 * a local number moves; letting go, like pressing a button, runs zoom, which drops that number and
 * sets the scale in the theme context. The slider and the percentage show the dragged number,
 * while the buttons go by the applied scale.
 */
import { Minus, Plus, RotateCcw } from 'lucide-react';
import { useState } from 'react';
import { useTranslation } from 'react-i18next';
import { FONT_SCALE_DEFAULT, FONT_SCALE_MAX, FONT_SCALE_MIN, FONT_SCALE_STEP } from '../../../../common/font-scale.ts';
import { Slider } from '../../../base/kit/index.ts';
import { formatNumber } from '../../../base/language/format.ts';
import { useThemeContext } from '../../../base/theme/ThemeProvider.tsx';
import { IconButton } from '../../../base/widgets/IconButton.tsx';
import styles from './appearance.module.css';
import { useSpokenValue } from './use-spoken-value.ts';

/** Zooms when the handle is let go: sooner, the slider would move away under the pointer. */
export function UiScaleSlider() {
  const { t, i18n } = useTranslation();
  const { fontScale, setFontScale } = useThemeContext();
  const [dragged, setDragged] = useState<number>();
  // Undefined means that no drag is going on. With a scale of 1 and the handle at 1.2, the text
  // says 120% while the page still has its old size.
  const shown = dragged ?? fontScale;
  const { buttonsProps, valueProps } = useSpokenValue();

  function zoom(factor: number): void {
    // A number left here would go on hiding fontScale, and a change made elsewhere would not show.
    setDragged(undefined);
    void setFontScale(factor);
  }

  // The mark at 1 has a blank label, which leaves a point on the track without a text.
  return (
    <div className={styles.controls} {...buttonsProps}>
      <IconButton
        icon={Minus}
        label={t('settings.fontSizeDecrease')}
        disabled={fontScale <= FONT_SCALE_MIN}
        onClick={() => zoom(fontScale - FONT_SCALE_STEP)}
      />
      <Slider
        className={styles.slider}
        ariaLabelForHandle={t('settings.scale')}
        min={FONT_SCALE_MIN}
        max={FONT_SCALE_MAX}
        step={FONT_SCALE_STEP}
        marks={{ 1: ' ' }}
        value={shown}
        tooltip={{ open: false }}
        onChange={setDragged}
        onChangeComplete={zoom}
      />
      <IconButton
        icon={Plus}
        label={t('settings.fontSizeIncrease')}
        disabled={fontScale >= FONT_SCALE_MAX}
        onClick={() => zoom(fontScale + FONT_SCALE_STEP)}
      />
      <output className={styles.percent} {...valueProps}>
        {formatNumber(shown, i18n.language, { style: 'percent' })}
      </output>
      <IconButton
        icon={RotateCcw}
        label={t('settings.scaleReset')}
        disabled={fontScale === FONT_SCALE_DEFAULT}
        onClick={() => zoom(FONT_SCALE_DEFAULT)}
      />
    </div>
  );
}
