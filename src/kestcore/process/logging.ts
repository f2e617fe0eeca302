const LEVELS = ['debug', 'info', 'warn', 'error'] as const;

/** The host writes our output to its log files, so all we do is drop what is below the level. */
export function setUpLogging(level: string): void {
  const wanted = level === 'trace' ? 'debug' : level;
  const index = LEVELS.findIndex((name) => name === wanted);
  for (const name of LEVELS.slice(0, index === -1 ? 1 : index)) console[name] = () => {};

  // When the host is killed our pipes break; that must not end us before the agents are stopped.
  for (const stream of [process.stdout, process.stderr]) stream.on('error', () => {});
}
