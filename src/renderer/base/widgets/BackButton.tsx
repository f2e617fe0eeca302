import { clsx } from 'clsx';
import { ArrowLeft } from 'lucide-react';
import { Button } from '../kit/index.ts';
import styles from './BackButton.module.css';

interface BackButtonProps {
  /** It stands by itself, above the title of a `Page`. */
  isAboveTitle?: boolean;
  onClick(): void;
  children: string;
}

/** Leads from one thing back to where it was opened. */
export function BackButton({ isAboveTitle, onClick, children }: BackButtonProps) {
  return (
    <Button
      type="text"
      className={clsx(isAboveTitle && styles.aboveTitle)}
      icon={<ArrowLeft size={16} className={styles.arrow} />}
      onClick={onClick}
    >
      {children}
    </Button>
  );
}
