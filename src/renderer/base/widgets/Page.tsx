import { clsx } from 'clsx';
import type { ReactNode } from 'react';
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
  return (
    <header className={styles.header}>
      <h1 className={styles.title}>{title}</h1>
      {description && <p className={styles.description}>{description}</p>}
      {actions && <div className={styles.actions}>{actions}</div>}
    </header>
  );
}
