/*
 * Draws one theme, or several under one name, as a button with miniature windows. Each miniature
 * splits its record with toThemeForm, then puts the colour variables on its own element and the
 * picture inside, so a theme's CSS rules are not applied to the page for it. Whether the card is
 * active and what a click does is up to the parent.
 */
import { Check } from 'lucide-react';
import type { ReactNode } from 'react';
import type { ThemeRecord } from '../../../../common/records/theme.ts';
import { EllipsisText } from '../../../base/widgets/EllipsisText.tsx';
import styles from './ThemeCard.module.css';
import { readPreviewColors, toThemeForm } from './theme-form.ts';

interface ThemeCardProps {
  name: string;
  /** Shown side by side. */
  looks: readonly ThemeRecord[];
  isActive: boolean;
  onSelect(): void;
  /** Buttons in the card's corner. */
  children?: ReactNode;
}

export function ThemeCard({ name, looks, isActive, onSelect, children }: ThemeCardProps) {
  // The extra buttons stand beside the choice button, not in it: HTML allows no button within a
  // button, and clicking one would select the theme too.
  return (
    <li className={styles.card}>
      <button type="button" className={styles.choice} aria-pressed={isActive} onClick={onSelect}>
        <span className={styles.previews}>
          {looks.map((theme) => (
            <Preview key={theme.id} theme={theme} />
          ))}
        </span>
        <span className={styles.caption}>
          <EllipsisText>{name}</EllipsisText>
          {isActive && <Check size={16} aria-hidden />}
        </span>
      </button>
      {children && <div className={styles.actions}>{children}</div>}
    </li>
  );
}

/** A window in miniature. The two attributes give it the stock colours of its appearance, whatever the page has. */
function Preview({ theme }: { theme: ThemeRecord }) {
  // A picture found in the CSS wins; the record's cover is used only without one.
  const { css, background = theme.cover } = toThemeForm(theme);
  return (
    <span
      className={styles.preview}
      data-color-scheme="default"
      data-theme={theme.appearance}
      style={readPreviewColors(css)}
    >
      {background && <img className={styles.picture} src={background} alt="" />}
      <span className={styles.sider} />
      <span className={styles.chat}>
        <span className={styles.question} />
        <span className={styles.answer} />
        <span className={styles.accent} />
      </span>
    </span>
  );
}
