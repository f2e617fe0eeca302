/*
 * Lists the themes to choose from: the built-in ones, a card that follows the system, those of
 * extensions and the user's own. The cards get their name, active mark and click action from
 * choice, so selecting works alike whatever the source. Only the user's themes have buttons to
 * edit and delete. Adding and editing share one dialog, which is there as long as the editing
 * state is set.
 */
import { Pencil, Plus, Trash2 } from 'lucide-react';
import { useState } from 'react';
import { useTranslation } from 'react-i18next';
import useSWR from 'swr';
import type { ThemeRecord } from '../../../../common/records/theme.ts';
import { confirmDelete, toastFailure } from '../../../base/forms/feedback.ts';
import { Section } from '../../../base/forms/Section.tsx';
import { Button, toast } from '../../../base/kit/index.ts';
import { loadExtensionThemes } from '../../../base/theme/active-theme.ts';
import { BUILTIN_THEMES, THEME_SYSTEM } from '../../../base/theme/engine.ts';
import { useThemeContext } from '../../../base/theme/ThemeProvider.tsx';
import { IconButton } from '../../../base/widgets/IconButton.tsx';
import { CssThemeEditorModal } from './CssThemeEditorModal.tsx';
import styles from './ThemeCard.module.css';
import { ThemeCard } from './ThemeCard.tsx';
import { deleteUserTheme, useUserThemes } from './user-themes.ts';

export function ThemeGallery() {
  const { t } = useTranslation();
  const { activeId, selectTheme } = useThemeContext();
  const userThemes = useUserThemes();
  // Empty while loading and after a failure, so the other cards do not wait for the extensions.
  const { data: extensionThemes = [] } = useSWR('extensions.themes', loadExtensionThemes);
  // Undefined means no dialog, {} a dialog for a new theme and { theme } one for that theme. The
  // object is spread into the modal as its props.
  const [editing, setEditing] = useState<{ theme?: ThemeRecord }>();

  function choice(id: string, name: string) {
    const applied = () => toast.success(t('settings.cssTheme.applied', { name }), { key: 'theme-applied' });
    // The message waits for selectTheme, so a theme that could not be applied is reported as a
    // failure and not as applied.
    const onSelect = () => selectTheme(id).then(applied, toastFailure('settings.cssTheme.applyFailed'));
    // Compares the chosen id, not the resulting look: with THEME_SYSTEM active, its own card is
    // marked and not the built-in theme that it happens to show.
    return { name, isActive: id === activeId, onSelect };
  }

  function askToDelete({ id, name = id }: ThemeRecord): void {
    // The deletion is handed over as a callback, not started here. A theme without a name is asked
    // about by its id, which its card shows as well.
    confirmDelete({ name, question: t('settings.cssTheme.deleteConfirm'), remove: () => deleteUserTheme(id) });
  }

  return (
    <Section
      title={t('settings.theme')}
      description={t('settings.cssTheme.selectOrCustomize')}
      action={
        <Button icon={<Plus size={16} />} onClick={() => setEditing({})}>
          {t('settings.cssTheme.addManually')}
        </Button>
      }
    >
      <ul className={styles.gallery}>
        {BUILTIN_THEMES.map((theme) => (
          <ThemeCard key={theme.id} looks={[theme]} {...choice(theme.id, t(`settings.${theme.appearance}Mode`))} />
        ))}
        <ThemeCard looks={BUILTIN_THEMES} {...choice(THEME_SYSTEM, t('settings.cssTheme.followSystem'))} />
        {extensionThemes.map((theme) => (
          <ThemeCard key={theme.id} looks={[theme]} {...choice(theme.id, theme.name ?? theme.id)} />
        ))}
        {userThemes.map((theme) => (
          <ThemeCard key={theme.id} looks={[theme]} {...choice(theme.id, theme.name ?? theme.id)}>
            <IconButton icon={Pencil} label={t('settings.cssTheme.editTheme')} onClick={() => setEditing({ theme })} />
            <IconButton icon={Trash2} label={t('common.delete')} isDanger onClick={() => askToDelete(theme)} />
          </ThemeCard>
        ))}
      </ul>
      {editing && <CssThemeEditorModal {...editing} onClosed={() => setEditing(undefined)} />}
    </Section>
  );
}
