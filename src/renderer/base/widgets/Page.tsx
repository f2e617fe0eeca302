import { clsx } from 'clsx';
import { type ReactNode, useEffect, useRef } from 'react';
import styles from './Page.module.css';

export interface PageHeadingProps {
  title?: ReactNode;
  description?: ReactNode;
  /** Buttons beside the title. */
  actions?: ReactNode;
}

interface PageProps extends PageHeadingProps {
  className?: string;
  children: ReactNode;
}

/** A scrolling page of text and forms. Its children are its groups, which it spaces. */
export function Page({ title, description, actions, className, children }: PageProps) {
  return (
    <div className={styles.page}>
      <div className={clsx(styles.column, className)}>
        {title && <PageHeading title={title} description={description} actions={actions} />}
        {children}
      </div>
    </div>
  );
}

export function PageHeading({ title, description, actions }: PageHeadingProps) {
  const heading = useRef<HTMLHeadingElement>(null);
  useEffect(() => {
    // Whoever came here by a link that is gone hears where they are, and goes on from here by keyboard.
    if (document.activeElement === document.body) heading.current?.focus({ preventScroll: true });
  }, []);
  return (
    <header className={styles.header}>
      <h1 ref={heading} className={styles.title} tabIndex={-1}>
        {title}
      </h1>
      {description && <p className={styles.description}>{description}</p>}
      {actions && <div className={styles.actions}>{actions}</div>}
    </header>
  );
}
