import { clsx } from 'clsx';
import { LoaderCircle } from 'lucide-react';
import styles from './Spinner.module.css';

/** Only a picture: the view around it says in words what is going on. */
export function Spinner({ size = 16, className }: { size?: number; className?: string }) {
  return <LoaderCircle size={size} className={clsx(styles.spinner, className)} aria-hidden />;
}
