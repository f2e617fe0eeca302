import { Fragment, type ReactNode } from 'react';
import styles from './requests.module.css';

/** Pairs of a name and what stands behind it. */
export function FactList({ facts }: { facts: { label: string; content: ReactNode }[] }) {
  return (
    <dl className={styles.facts}>
      {facts.map(({ label, content }) => (
        <Fragment key={label}>
          <dt>
            <bdi>{label}</bdi>
          </dt>
          <dd>
            <bdi>{content}</bdi>
          </dd>
        </Fragment>
      ))}
    </dl>
  );
}
