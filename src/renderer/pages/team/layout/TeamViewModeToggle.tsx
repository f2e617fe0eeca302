/*
 * Draws one button for each view mode and reports the pressed one to the parent, which owns the
 * value. The caption is left out on mobile.
 */
import { Columns3, Square, SquareKanban } from 'lucide-react';
import { useTranslation } from 'react-i18next';
import { useIsMobile } from '../../../base/viewport/layout-context.ts';
import { IconButton } from '../../../base/widgets/IconButton.tsx';
import styles from './layout.module.css';
import type { TeamViewMode } from './view-mode.ts';

/**
 * The order here is the order of the buttons. Each mode also ends a translation key, so a new one
 * needs a text under "team.view", and `as const` keeps the names narrow enough for `onChange`.
 */
const MODES = [
  { mode: 'parallel', icon: Columns3 },
  { mode: 'single', icon: Square },
  { mode: 'board', icon: SquareKanban },
] as const;

export function TeamViewModeToggle({ value, onChange }: { value: TeamViewMode; onChange(mode: TeamViewMode): void }) {
  const { t } = useTranslation();
  return (
    <div className={styles.toggle} data-testid="team-view-toggle">
      {!useIsMobile() && <span>{t('team.view.label')}</span>}
      {MODES.map(({ mode, icon }) => (
        <IconButton
          key={mode}
          icon={icon}
          label={t(`team.view.${mode}`)}
          placement="bottom"
          aria-pressed={mode === value}
          onClick={() => onChange(mode)}
        />
      ))}
    </div>
  );
}
