import { type ReactNode, useId } from 'react';
import styles from './form.module.css';

interface ControlProps {
  id: string;
  'aria-describedby': string;
  status?: 'error';
}

interface FieldProps {
  label: string;
  /** A small control at the end of the label's line. */
  aside?: ReactNode;
  hint?: string;
  /** Takes the place of the hint. */
  error?: string;
  children(control: ControlProps): ReactNode;
}

export function Field({ label, aside, hint, error, children }: FieldProps) {
  const id = useId();
  const noteId = `${id}-note`;
  return (
    <div className={styles.field}>
      <label htmlFor={id} className={styles.label}>
        {label}
      </label>
      {children({ id, 'aria-describedby': noteId, status: error ? 'error' : undefined })}
      {(error || hint) && (
        <p id={noteId} className={error ? styles.error : styles.hint} role={error ? 'alert' : undefined}>
          <bdi>{error || hint}</bdi>
        </p>
      )}
      {/* Last, since who leaves the field before with Tab wants to type into this one. */}
      {aside && <div className={styles.aside}>{aside}</div>}
    </div>
  );
}
