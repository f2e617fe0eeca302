/*
 * Lays out the appearance settings: themes, one font row per entry of FONT_SIZE_TARGETS, and a
 * scale slider that appears only in the desktop app. It holds no state, so a new font target needs
 * only an entry in that list.
 */
import { useTranslation } from 'react-i18next';
import { FONT_SIZE_TARGETS } from '../theme/font-values.ts';
import { isDesktopApp } from '../utils/platform.ts';
import { FontRow } from './appearance/FontRow.tsx';
import { ThemeGallery } from './appearance/ThemeGallery.tsx';
import { UiScaleSlider } from './appearance/UiScaleSlider.tsx';
import { Section } from './parts/Section.tsx';
import { SettingsPageWrapper } from './SettingsPageWrapper.tsx';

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
        <Section title={t('settings.scale')} description={t('settings.scaleDescription')}>
          <UiScaleSlider />
        </Section>
      )}
    </SettingsPageWrapper>
  );
}
