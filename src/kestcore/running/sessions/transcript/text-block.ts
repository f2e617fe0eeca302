import { randomUUID } from 'node:crypto';
import { countAwake } from '../../../base/waiting.ts';
import type { RowWriter } from './row-writer.ts';

// Up to a thousand pieces a second go out one by one. What comes faster is joined, so a flood costs few frames.
const PERIOD_MS = 20;
const PIECES_PER_PERIOD = 20;

export type BlockKind = 'text' | 'thinking';

export type TextBlock = ReturnType<typeof startTextBlock>;

/** One unbroken run of text or thinking: one row. A piece is stored and sent in the same step. */
export function startTextBlock(writer: RowWriter, kind: BlockKind) {
  const id = randomUUID();
  // Nobody thinks for a whole night because the lid was closed.
  const endCount = kind === 'thinking' ? countAwake() : undefined;
  let sent = '';
  let waiting = '';
  let piecesInPeriod = 0;
  let periodTimer: NodeJS.Timeout | undefined;

  function write(piece: string): void {
    waiting += piece;
    piecesInPeriod += 1;
    periodTimer ??= setTimeout(endPeriod, PERIOD_MS);
    if (piecesInPeriod <= PIECES_PER_PERIOD) flush();
  }

  function endPeriod(): void {
    clearTimeout(periodTimer);
    periodTimer = undefined;
    piecesInPeriod = 0;
    flush();
  }

  function flush(): void {
    if (waiting === '') return;
    const data = { content: waiting };
    if (sent !== '') writer.append(id, waiting);
    else if (kind === 'text') writer.insert({ id, type: kind, status: 'finish', content: data });
    else writer.insert({ id, type: kind, content: data });
    writer.send(id, { type: kind === 'text' ? 'content' : 'thinking', data }, { offset: sent.length });
    sent += waiting;
    waiting = '';
  }

  function close(): void {
    endPeriod();
    if (kind === 'text') writer.settle();
    else markDone();
  }

  function markDone(): void {
    const done = { status: 'done', duration: Math.round(endCount?.() ?? 0) };
    writer.update(id, { content: sent, ...done });
    writer.send(id, { type: 'thinking', data: { content: '', ...done } }, { offset: sent.length });
  }

  return { id, kind, write, close, getLength: () => sent.length + waiting.length };
}
