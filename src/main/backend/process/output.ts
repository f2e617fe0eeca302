/*
 * Interprets the text that the backend writes: its listening port, its ready line and the code of
 * a failed start. The functions keep no state; a caller holds the tail and passes it in with each
 * new chunk.
 */
import { LISTENING_LINE_PREFIX, READY_LINE } from '../../../common/backend-protocol.ts';
import { isRecord, parseJson } from '../../../common/values.ts';

const OUTPUT_TAIL_LENGTH = 4_000;

export function parseKestcoreListeningPort(line: string): number | undefined {
  if (!line.startsWith(LISTENING_LINE_PREFIX)) return undefined;
  const report = parseJson(line.slice(LISTENING_LINE_PREFIX.length));
  const port = isRecord(report) ? report.port : undefined;
  return typeof port === 'number' && Number.isInteger(port) && port >= 1 && port <= 65_535 ? port : undefined;
}

export function isKestcoreReadyLine(line: string): boolean {
  return line === READY_LINE;
}

/** The backend's own account of a failed start: the last line of its error output that begins with a code. */
export function parseBackendBoundaryError(text: string): { code: string; stage?: string } | undefined {
  // A last matching line of `CLI_START_FAILED stage=open: denied` gives the code
  // `CLI_START_FAILED` and the stage `open`.
  for (const line of text.split(/\r?\n/).reverse()) {
    const code = /^(?:BOOTSTRAP|CLI|MCP)_[A-Z0-9_]+\b/.exec(line)?.[0];
    if (!code) continue;
    const stage = /\bstage=([^:\s]+)/.exec(line)?.[1];
    return stage ? { code, stage } : { code };
  }
  return undefined;
}

/**
 * With a limit of 4, `abc` and `def` give `cdef`, so the first line kept may be cut. The limit
 * must be above zero, because `slice(-0)` keeps everything.
 */
export function appendOutputTail(tail: string, chunk: string, maxLength = OUTPUT_TAIL_LENGTH): string {
  return (tail + chunk).slice(-maxLength);
}
