import styles from './parts.module.css';

/** `tone` is one of six, from 0. */
export function LetterAvatar({ name, tone }: { name: string; tone: number }) {
  const [letter = '?'] = name.trim();
  return (
    <span className={styles.avatar} data-tone={tone} aria-hidden>
      {letter.toUpperCase()}
    </span>
  );
}
