/*
 * Shows a theme as a form of name, appearance, background and CSS, and saves it as one record.
 * toThemeForm takes the background picture out of the stored CSS and toThemeRecord puts it back,
 * so the user edits the two apart. All inputs write into one form state through change, while the
 * flag for a picture being read is held beside it. Saving passes the record to saveUserTheme,
 * which stores it and may select it as well.
 */
import { useState } from 'react';
import { useTranslation } from 'react-i18next';
import type { ThemeRecord } from '../../../../common/records/theme.ts';
import { Field } from '../../../base/forms/Field.tsx';
import { FormDialog } from '../../../base/forms/FormDialog.tsx';
import { Input, Select, toast } from '../../../base/kit/index.ts';
import { getDocumentTheme } from '../../../base/theme/document-theme.ts';
import styles from './appearance.module.css';
import { BackgroundPicker } from './BackgroundPicker.tsx';
import { type ThemeForm, toThemeForm, toThemeRecord } from './theme-form.ts';
import { saveUserTheme } from './user-themes.ts';

/** Adds a theme of the user's own, or edits the given one. */
export function CssThemeEditorModal({ theme, onClosed }: { theme?: ThemeRecord; onClosed(): void }) {
  const { t } = useTranslation();
  // Computed once, when the dialog mounts, so a later change of the theme prop does not reach the
  // form. A new theme starts with the appearance that the document has now.
  const [form, setForm] = useState(() => toThemeForm(theme ?? { appearance: getDocumentTheme() }));
  // Blocks saving while true; otherwise the record could be written with the former picture just
  // before the new one arrives.
  const [isReadingPicture, setReadingPicture] = useState(false);
  // Merges into the current state and not into the rendered one: a picture arrives late, and a
  // name typed in the meantime would be lost with it.
  const change = (changes: Partial<ThemeForm>) => setForm((current) => ({ ...current, ...changes }));

  async function save(): Promise<boolean> {
    // The given theme hands its id, creation time and further fields to the record; without one a
    // new id is made. If storing fails, the success message below is skipped.
    await saveUserTheme(toThemeRecord(form, theme));
    toast.success(t('common.saveSuccess'));
    return true;
  }

  return (
    <FormDialog
      title={t(theme ? 'settings.cssTheme.editTheme' : 'settings.cssTheme.addToPreset')}
      failureTitle={t('common.saveFailed')}
      canSave={form.name.trim() !== '' && !isReadingPicture}
      onSave={save}
      onClosed={onClosed}
    >
      <Field label={t('settings.cssTheme.name')}>
        {(control) => (
          <Input
            {...control}
            value={form.name}
            placeholder={t('settings.cssTheme.namePlaceholder')}
            onChange={({ target }) => change({ name: target.value })}
          />
        )}
      </Field>
      <Field label={t('settings.cssTheme.appearance')}>
        {(control) => (
          <Select
            {...control}
            value={form.appearance}
            options={['light', 'dark'].map((value) => ({ value, label: t(`settings.${value}Mode`) }))}
            onChange={(appearance) => change({ appearance })}
          />
        )}
      </Field>
      <BackgroundPicker
        picture={form.background}
        onChange={(background) => change({ background })}
        isBusy={isReadingPicture}
        onBusyChange={setReadingPicture}
      />
      <Field label={t('settings.cssTheme.cssCode')}>
        {(control) => (
          <Input.TextArea
            {...control}
            className={styles.code}
            dir="ltr"
            rows={9}
            value={form.css}
            placeholder={`/* ${t('settings.customCssDesc')} */`}
            onChange={({ target }) => change({ css: target.value })}
          />
        )}
      </Field>
    </FormDialog>
  );
}
