import { clsx } from 'clsx';
import type { Ref } from 'react';
import { type RefSelectProps, Select, type SelectProps } from '../kit/index.ts';
import styles from './KestSelect.module.css';

/** The kit's select in the house look. Its choices, grouped or not, are given as `options`. */
export function KestSelect<Value>({ className, ...props }: SelectProps<Value> & { ref?: Ref<RefSelectProps> }) {
  return <Select<Value> className={clsx(styles.select, className)} {...props} />;
}
