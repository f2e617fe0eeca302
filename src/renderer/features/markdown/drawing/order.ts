import type { ThemeAppearance } from '../../../../common/records/theme.ts';

/** What the worker is asked to draw: markup that the page can take as it is. */
export type Order =
  | { kind: 'code'; source: string; language: string }
  | { kind: 'formula'; source: string; isDisplay: boolean }
  | { kind: 'mermaid'; source: string; appearance: ThemeAppearance; fontFamily: string }
  | { kind: 'wavedrom'; source: string };

export type OrderOf<Kind extends Order['kind']> = Extract<Order, { kind: Kind }>;

/** The colour of what is wrong in a formula. */
export const MISTAKE_COLOR = 'var(--danger)';

/** The clock starts with "begun": a library may take its time to arrive. */
export type News = 'begun' | 'no library' | { markup: string | null };
