/*
 * Offers the default font and the installed ones in a searchable list, each name drawn in its own
 * font. Opening the list gives SWR a key, which starts listFontFamilies; until names arrive, a
 * note below the list tells of loading or of failure. The chosen family is held by the parent.
 */
import { useState } from 'react';
import { useTranslation } from 'react-i18next';
import useSWRImmutable from 'swr/immutable';
import { Select } from '../../../base/kit/index.ts';
import { DEFAULT_FONT_FAMILY } from '../../../base/theme/font-values.ts';
import styles from './appearance.module.css';

declare global {
  interface Window {
    /** Only browsers of the Chromium family have it. */
    queryLocalFonts?(): Promise<{ family: string }[]>;
  }
}

interface FontFamilyPickerProps {
  label: string;
  value: string;
  onChange(family: string): void;
}

/** The machine's fonts are read when the list first opens: a browser gives them only after a click. */
export function FontFamilyPicker({ label, value, onChange }: FontFamilyPickerProps) {
  const { t } = useTranslation();
  const [isOpen, setOpen] = useState(false);
  // A null key means no request. Closing the list brings the null key back, and keepPreviousData
  // holds on to the names meanwhile. A failed reading is not repeated on a timer.
  const { data: families, error } = useSWRImmutable(isOpen ? 'system.fonts' : null, listFontFamilies, {
    keepPreviousData: true,
    shouldRetryOnError: false,
  });
  const options = [
    { value: DEFAULT_FONT_FAMILY, label: t('settings.fontFamilySystemDefault') },
    ...(families ?? []).map((family) => ({ value: family, label: family })),
  ];

  // JSON.stringify puts the family in quotes, so names with blanks or digits are valid in CSS too.
  return (
    <Select
      className={styles.family}
      prefix={<span className={styles.prefix}>{t('settings.fontFamily')}</span>}
      aria-label={label}
      value={value}
      options={options}
      optionRender={({ value: family, label }) => (
        <span style={{ fontFamily: family === DEFAULT_FONT_FAMILY ? undefined : JSON.stringify(family) }}>{label}</span>
      )}
      showSearch={{ optionFilterProp: 'label' }}
      notFoundContent={families ? t('settings.fontFamilyNoResults') : ' '}
      popupRender={(list) => (
        <>
          {list}
          {!families && (
            <p className={styles.note}>{t(error ? 'settings.fontFamilyError' : 'settings.fontFamilyLoading')}</p>
          )}
        </>
      )}
      onOpenChange={setOpen}
      onChange={onChange}
    />
  );
}

async function listFontFamilies(): Promise<string[]> {
  // A refused permission shows as an empty list.
  const fonts = (await window.queryLocalFonts?.()) ?? [];
  // An empty list returned as a result would count as a finished reading, and the error note would
  // not show.
  if (fonts.length === 0) throw new Error('The fonts of this machine cannot be read');
  // The browser gives one entry for each style, so a family with regular and bold comes twice; the
  // Set leaves it once.
  return [...new Set(fonts.map(({ family }) => family))].sort((a, b) => a.localeCompare(b));
}
