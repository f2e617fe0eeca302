import { isRecord } from '../../../common/values.ts';

/** A conversation that a message refers to. With a `name` it goes when its `@@` mention leaves the text. */
export interface SelectedSession {
  id: string;
  name?: string;
}

export function isSelectedSession(value: unknown): value is SelectedSession {
  return (
    isRecord(value) &&
    typeof value.id === 'string' &&
    value.id !== '' &&
    ['string', 'undefined'].includes(typeof value.name)
  );
}
