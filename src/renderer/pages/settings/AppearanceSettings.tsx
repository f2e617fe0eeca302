/*
 * Puts together the appearance page from the theme gallery, the font rows and the interface scale;
 * the parts take care of their own settings.
 */
import { useTranslation } from 'react-i18next';
import { Section } from '../../base/forms/Section.tsx';
import { isDesktopApp } from '../../base/platform/platform.ts';
import { FONT_SIZE_TARGETS } from '../../base/theme/font-values.ts';
import { SettingsPageWrapper } from '../../features/settings-frame/SettingsPageWrapper.tsx';
import { FontRow } from './appearance/FontRow.tsx';
import { ThemeGallery } from './appearance/ThemeGallery.tsx';
import { UiScaleSlider } from './appearance/UiScaleSlider.tsx';

/**
 * Each entry of FONT_SIZE_TARGETS gets a row, so a new target needs no change here. The scale
 * section is left out entirely outside the desktop app.
 */
export function AppearanceSettings() {
  const { t } = useTranslation();
  return (
    <SettingsPageWrapper title={t('settings.appearancePanel')}>
      <ThemeGallery />
      <Section title={t('settings.fonts')}>
        {FONT_SIZE_TARGETS.map((target) => (
          <FontRow key={target} target={target} />
        ))}
      </Section>
      {isDesktopApp() && (
        <Section title={t('settings.scale')}>
          <UiScaleSlider />
        </Section>
      )}
    </SettingsPageWrapper>
  );
}
