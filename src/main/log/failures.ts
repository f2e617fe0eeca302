/** For work that nobody waits for: `work.catch(logFailure('[Tag] What failed:'))`. */
export function logFailure(text: string): (error: unknown) => void {
  return (error) => console.error(text, error);
}

/** A bug in one handler must not take the person's running conversations with it. */
export function surviveUncaughtErrors(): void {
  // Once the terminal is gone, logging a failed write would fail again, without end.
  for (const stream of [process.stdout, process.stderr]) stream.on('error', () => {});
  process.on('uncaughtException', logFailure('[Orvel Rure] uncaughtException:'));
  process.on('unhandledRejection', logFailure('[Orvel Rure] unhandledRejection:'));
}
