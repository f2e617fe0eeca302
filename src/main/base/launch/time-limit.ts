/** Stops waiting for the work when the limit passes; the work itself goes on. */
export async function runWithTimeout(work: Promise<unknown>, limitMs: number, onTimeout: () => void): Promise<void> {
  const limit = Promise.withResolvers<void>();
  const timer = setTimeout(() => {
    onTimeout();
    limit.resolve();
  }, limitMs);
  try {
    await Promise.race([work, limit.promise]);
  } finally {
    clearTimeout(timer);
  }
}
