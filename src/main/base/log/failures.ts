import { describeUncaughtError } from './uncaught-error.ts';

/** For work that nobody waits for: `work.catch(logFailure('[Tag] What failed:'))`. */
export function logFailure(text: string): (error: unknown) => void {
  return (error) => console.error(text, error);
}

/** A bug in one handler must not take the person's running conversations with it. */
export function surviveUncaughtErrors(report?: (error: unknown, origin: string) => void): void {
  // Once the terminal is gone, logging a failed write would fail again, without end.
  for (const stream of [process.stdout, process.stderr]) stream.on('error', () => {});
  function handle(error: unknown, origin: string): void {
    console.error(`[Orvel Rure] ${origin}:`, describeUncaughtError(error, origin));
    report?.(error, origin);
  }
  process.on('uncaughtException', handle);
  process.on('unhandledRejection', (error) => handle(error, 'unhandledRejection'));
}
