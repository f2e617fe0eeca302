export type SaveState = 'saved' | 'saving' | 'notSaved';

const DELAY_MS = 300;
const RETRY_MS = 3_000;

/** Writes soon after each change, one write at a time, and tries a failed one again. */
export function createAutosave(write: () => Promise<unknown>, onState: (state: SaveState) => void) {
  let isDirty = false;
  let timer: ReturnType<typeof setTimeout> | undefined;
  let writing: Promise<void> | undefined;

  function schedule(delayMs: number): void {
    // The failure shows as the state.
    timer ??= setTimeout(() => flush().catch(() => {}), delayMs);
  }

  async function writeUntilClean(): Promise<void> {
    try {
      while (isDirty) {
        isDirty = false;
        await write();
      }
      onState('saved');
    } catch (error) {
      isDirty = true;
      onState('notSaved');
      schedule(RETRY_MS);
      throw error;
    }
  }

  /** Resolves when all changes so far are stored. */
  function flush(): Promise<void> {
    clearTimeout(timer);
    timer = undefined;
    writing ??= writeUntilClean().finally(() => {
      writing = undefined;
    });
    return writing;
  }

  function noteChange(): void {
    isDirty = true;
    onState('saving');
    schedule(DELAY_MS);
  }

  return { noteChange, flush };
}
