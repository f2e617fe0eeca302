import { useTranslation } from 'react-i18next';
import { toastFailure } from '../../../base/forms/feedback.ts';
import { blurActiveElement } from '../../../base/keyboard/focus.ts';
import { Select } from '../../../base/kit/index.ts';
import { switchLanguage } from '../../../base/language/language.ts';
import { LANGUAGE_NAMES } from '../../../base/language/names.ts';
import styles from './system.module.css';

const OPTIONS = Object.entries(LANGUAGE_NAMES).map(([value, label]) => ({ value, label }));

export function LanguageSelect({ id }: { id?: string }) {
  const { i18n } = useTranslation();
  return (
    <Select
      id={id}
      className={styles.language}
      value={i18n.language}
      options={OPTIONS}
      virtual={false}
      onChange={choose}
    />
  );
}

/** The list starts to close first, or it would jump when the page's texts and direction change under it. */
function choose(language: string): void {
  blurActiveElement();
  requestAnimationFrame(() =>
    requestAnimationFrame(() => {
      switchLanguage(language).catch((error: unknown) => {
        console.error('Failed to change language:', error);
        toastFailure()(error);
      });
    }),
  );
}
