import type { ResponseStreamEvent } from '../../../../common/records/stream.ts';
import { redactSecrets } from '../../../../common/redact-error.ts';

/** Makes the function that writes to the console how long each request to the model took. */
export function createRequestTracer(): (frame: ResponseStreamEvent) => void {
  let trace: { startTime: number; route: string } | undefined;

  return (frame) => {
    if (frame.type === 'request_trace') {
      const { timestamp, backend = 'unknown', model_id = 'unknown' } = frame.data;
      trace = { startTime: Number(timestamp) || Date.now(), route: `${backend} → ${model_id}` };
      log('START', [trace.route], frame.data);
    } else if (trace && (frame.type === 'finish' || frame.type === 'error')) {
      const details = frame.type === 'error' ? [redactSecrets(JSON.stringify(frame.data))] : [];
      log(frame.type.toUpperCase(), [trace.route, `${Date.now() - trace.startTime}ms`], ...details);
      trace = undefined;
    }
  };
}

function log(word: string, parts: string[], ...details: unknown[]): void {
  const line = [word, ...parts, new Date().toISOString()].join(' | ');
  console.log('%c[RequestTrace]%c %s', 'color: dodgerblue; font-weight: bold', '', line, ...details);
}
