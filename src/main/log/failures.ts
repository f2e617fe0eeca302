/** For work that nobody waits for: `work.catch(logFailure('[Tag] What failed:'))`. */
export function logFailure(text: string): (error: unknown) => void {
  return (error) => console.error(text, error);
}

/** A bug in one handler must not take the person's running conversations with it. */
export function surviveUncaughtErrors(): void {
  process.on('uncaughtException', logFailure('[Orvel Rure] uncaughtException:'));
  process.on('unhandledRejection', logFailure('[Orvel Rure] unhandledRejection:'));
}
