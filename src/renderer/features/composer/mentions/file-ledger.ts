import { getSelectedFileKey, type SelectedFileItem } from '../../../state/files/selected-file.ts';
import { isMentionOf } from '../mention-tokens.ts';

/** What a file's `@` token may say. */
export function getMatchKeys(item: SelectedFileItem): string[] {
  return typeof item === 'string' ? [item] : [item.relativePath ?? '', item.path].filter(Boolean);
}

/** Knows which attachments came through a mention, and go with it, and which were attached by other means. */
export function createFileLedger() {
  /** Every file that a mention has stood for, the latest last: a token that is whole again finds its file here. */
  const remembered = new Map<string, SelectedFileItem>();
  let mentioned = new Set<string>();
  let explicit = new Set<string>();

  return {
    noteAttached(items: readonly SelectedFileItem[]): void {
      for (const item of items) explicit.add(getSelectedFileKey(item));
    },

    /** The attachments that belong to a text with these queries; `items` itself when nothing is to change. */
    reconcile(items: SelectedFileItem[], queries: readonly string[]): SelectedFileItem[] {
      const isNamed = (item: SelectedFileItem, query: string) =>
        getMatchKeys(item).some((key) => isMentionOf(query, key));
      const isMentioned = (item: SelectedFileItem) => queries.some((query) => isNamed(item, query));
      const listed = new Map(items.map((item) => [getSelectedFileKey(item), item]));

      const staysUnmentioned = ([key, item]: [string, SelectedFileItem]) =>
        explicit.has(key) || !(mentioned.has(key) || isMentioned(item));
      explicit = new Set([...listed].filter(staysUnmentioned).map(([key]) => key));

      const kept = new Map([...listed].filter(([key, item]) => explicit.has(key) || isMentioned(item)));
      for (const query of queries) {
        if ([...kept.values()].some((item) => isNamed(item, query))) continue;
        const found = [...remembered].findLast(([, item]) => isNamed(item, query));
        if (found) kept.set(...found);
      }

      const named = [...kept].filter(([, item]) => isMentioned(item));
      mentioned = new Set(named.map(([key]) => key));
      for (const [key, item] of named) {
        remembered.delete(key);
        remembered.set(key, item);
      }
      const next = [...kept.values()];
      return next.length === items.length && next.every((item, index) => item === items[index]) ? items : next;
    },
  };
}
