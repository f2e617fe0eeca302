import JSON5 from 'json5';
import { onml, renderAny, waveSkin } from 'wavedrom';
import { isRecord } from '../../../../common/values.ts';
import type { OrderOf } from './order.ts';

/** Gives every drawing element ids of its own, also after those of a worker that was ended. */
let waveDromInstanceCounter = Date.now();

export function drawWaveDrom({ source }: OrderOf<'wavedrom'>): string | undefined {
  const value: unknown = JSON5.parse(source);
  if (!isRecord(value) || ![value.signal, value.assign, value.reg].some(Array.isArray)) return undefined;
  return onml.stringify(renderAny(waveDromInstanceCounter++, value, waveSkin));
}
