const SILENCED_BY_LEVEL: Record<string, ('debug' | 'info' | 'warn')[]> = {
  info: ['debug'],
  warn: ['debug', 'info'],
  error: ['debug', 'info', 'warn'],
};

/** The host writes our output to the log folder, so all we do is drop what is below the level. */
export function setUpLogging(level: string): void {
  for (const name of SILENCED_BY_LEVEL[level] ?? []) console[name] = () => {};

  // When the host is killed our pipes break; that must not end us before the agents are stopped.
  for (const stream of [process.stdout, process.stderr]) stream.on('error', () => {});
}
