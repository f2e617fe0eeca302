import { hash } from 'node:crypto';

export type SeenFiles = ReturnType<typeof createSeenFiles>;

/** With their ends, so that together they are the text. */
export const linesOf = (text: string) => text.split(/(?<=\n)/);

/** Counted in messages. */
export interface HistorySpan {
  /** So many of the first the model no longer gets whole. */
  cut: number;
  newestStep: number;
}

/**
 * What the model of one session has read of each file, by its real path. A text that has changed since is unread, and so is
 * one that the model no longer gets.
 */
export function createSeenFiles(findSpan: () => HistorySpan) {
  /** `lineCount` counts from the start of the text, and `step` is where in the history that start stands. */
  const files = new Map<string, { digest: string; lineCount: number; step: number }>();

  function findSeen(path: string, digest: string) {
    const seen = files.get(path);
    return seen?.digest === digest && seen.step >= findSpan().cut ? seen : undefined;
  }

  return {
    /** A page that begins further down counts only once those before it are read. */
    addPage(path: string, text: string, firstLine: number, nextLine: number): void {
      const digest = digestOf(text);
      const { lineCount, step } = findSeen(path, digest) ?? { lineCount: 0, step: findSpan().newestStep };
      if (firstLine <= lineCount + 1) files.set(path, { digest, lineCount: Math.max(lineCount, nextLine - 1), step });
    },
    addWhole: (path: string, text: string) =>
      void files.set(path, { digest: digestOf(text), lineCount: Infinity, step: findSpan().newestStep }),
    hasWhole: (path: string, text: string) => (findSeen(path, digestOf(text))?.lineCount ?? 0) >= linesOf(text).length,
  };
}

const digestOf = (text: string) => hash('sha256', text);
