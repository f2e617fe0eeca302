import { EventEmitter } from 'node:events';
import { createLogFile, type LogLevel } from './log-file.ts';

/** Every call to the backend is logged at debug level, and the tray calls all day. */
const isVerbose = process.env.KESTUI_LOG_LEVEL === 'debug';
const events = new EventEmitter<{ line: [level: LogLevel, values: unknown[]] }>();

export function applyLogLevel(): void {
  if (!isVerbose) console.debug = () => {};
}

/** From now on, what is logged also goes to the log folder. The lines of backend and windows come through here too. */
export function copyLogTo(folder: string): void {
  const write = createLogFile(folder);
  const { error: printError } = console;
  let isFailing = false;

  const levels: LogLevel[] = isVerbose ? ['debug', 'info', 'warn', 'error'] : ['info', 'warn', 'error'];
  for (const level of levels) {
    const print = console[level];
    console[level] = (...values: unknown[]) => {
      print(...values);
      try {
        write(level, values);
        isFailing = false;
      } catch (error) {
        if (!isFailing) printError('[Orvel Rure] The log file cannot be written:', error);
        isFailing = true;
      }
      events.emit('line', level, values);
    };
  }
}

/** Hears what goes to the log folder. */
export function onLogLine(listener: (level: LogLevel, values: unknown[]) => void): () => void {
  events.on('line', listener);
  return () => void events.off('line', listener);
}
