import { hash } from 'node:crypto';

export type SeenFiles = ReturnType<typeof createSeenFiles>;

/** With their ends, so that together they are the text. */
export const linesOf = (text: string) => text.split(/(?<=\n)/);

/** What the model of one session has read of each file, by its real path. A text that has changed since is unread. */
export function createSeenFiles() {
  /** `lineCount` counts from the start of the text. */
  const files = new Map<string, { digest: string; lineCount: number }>();

  function countSeen(path: string, digest: string): number {
    const seen = files.get(path);
    return seen?.digest === digest ? seen.lineCount : 0;
  }

  return {
    /** A page that begins further down counts only once those before it are read. */
    addPage(path: string, text: string, firstLine: number, nextLine: number): void {
      const digest = digestOf(text);
      const lineCount = countSeen(path, digest);
      if (firstLine <= lineCount + 1) files.set(path, { digest, lineCount: Math.max(lineCount, nextLine - 1) });
    },
    addWhole: (path: string, text: string) => void files.set(path, { digest: digestOf(text), lineCount: Infinity }),
    hasWhole: (path: string, text: string) => countSeen(path, digestOf(text)) >= linesOf(text).length,
  };
}

const digestOf = (text: string) => hash('sha256', text);
