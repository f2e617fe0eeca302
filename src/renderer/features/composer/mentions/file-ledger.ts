import { getSelectedFileKey, type SelectedFileItem } from '../../../state/files/selected-file.ts';

/** What a file's `@` token may say. */
export function getMatchKeys(item: SelectedFileItem): string[] {
  return typeof item === 'string' ? [item] : [item.relativePath ?? '', item.path].filter(Boolean);
}

/** Knows which attachments came through a mention, and go with it, and which were attached by other means. */
export function createFileLedger() {
  let mentioned = new Map<string, SelectedFileItem>();
  let explicit = new Set<string>();

  return {
    noteAttached(items: readonly SelectedFileItem[]): void {
      for (const item of items) explicit.add(getSelectedFileKey(item));
    },

    /** The attachments that belong to a text with these queries; `items` itself when nothing is to change. */
    reconcile(items: SelectedFileItem[], queries: ReadonlySet<string>): SelectedFileItem[] {
      const isMentioned = (item: SelectedFileItem) => getMatchKeys(item).some((key) => queries.has(key));
      const listed = new Map(items.map((item) => [getSelectedFileKey(item), item]));
      const staysUnmentioned = ([key, item]: [string, SelectedFileItem]) =>
        explicit.has(key) || !(mentioned.has(key) || isMentioned(item));
      explicit = new Set([...listed].filter(staysUnmentioned).map(([key]) => key));

      const known = new Map([...listed, ...mentioned, ...listed]);
      mentioned = new Map([...known].filter(([, item]) => isMentioned(item)));
      const next = [...known].filter(([key]) => mentioned.has(key) || explicit.has(key)).map(([, item]) => item);
      return next.length === items.length && next.every((item, index) => item === items[index]) ? items : next;
    },
  };
}
