import JSON5 from 'json5';
import { onml, renderAny, waveSkin } from 'wavedrom';
import { isRecord } from '../../../../common/values.ts';

/** What the page asks of the worker: a source, and the number that gives every drawing element ids of its own. */
export interface WaveDromOrder {
  index: number;
  source: string;
}

/** Far more than a screen can show, and what the page still cleans in no time. */
const MAX_SVG_CHARS = 2_000_000;

addEventListener('message', ({ data }: MessageEvent<WaveDromOrder>) => postMessage(draw(data)));

function draw({ index, source }: WaveDromOrder): string | null {
  try {
    const value: unknown = JSON5.parse(source);
    if (!isRecord(value) || ![value.signal, value.assign, value.reg].some(Array.isArray)) return null;
    const svg = onml.stringify(renderAny(index, value, waveSkin));
    return svg.length <= MAX_SVG_CHARS ? svg : null;
  } catch {
    // Half-written and wrong sources are everyday; the block shows them as code.
    return null;
  }
}
