import { generateId } from '../values/id.ts';

export interface NamedOrder {
  id: string;
  /** The request as JSON. */
  request: string;
}

/**
 * Whoever gives the same order again, because its answer was lost or the page was reloaded before it came, gives it under
 * the same name, by which the one who carries it out knows it.
 */
export function nameOrder(order: unknown, last: NamedOrder | undefined): NamedOrder {
  const request = JSON.stringify(order);
  return last?.request === request ? last : { id: generateId(36), request };
}
