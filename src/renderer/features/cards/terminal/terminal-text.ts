import type { TFunction } from 'i18next';
import type { AcpTerminalOutputContent } from '../../../../common/records/tool-call.ts';
import type { Tone } from '../parts/marks.tsx';

export const TERMINAL_COLLAPSED_LINES = 12;
// The window would stand still for a minute to lay out 30 MB.
const MAX_STEP_OUTPUT_LENGTH = 2_000_000;

const [ESC, BEL] = ['\u001b', '\u0007'];
/** Colours and cursor moves, window titles and links, character sets. */
const ESCAPE_SEQUENCE = new RegExp(
  `${ESC}(\\[[0-?]*[ -/]*[@-~]|\\][^${BEL}${ESC}]*(${BEL}|${ESC}\\\\)|[()][012AB])`,
  'g',
);

/** Every return begins a line, also that of a progress which writes over itself. */
function toPlainLines(text: string): string {
  return text.replace(ESCAPE_SEQUENCE, '').replace(/\r\n?/g, '\n');
}

/** The output of a step, and of an endless one its end. */
export function readStepOutput(output: string, t: TFunction, isCut = false): string {
  const isWhole = !isCut && output.length <= MAX_STEP_OUTPUT_LENGTH;
  const notice = isWhole ? '' : `…${t('conversation.terminal.truncated')}\n`;
  return notice + toPlainLines(output.slice(-MAX_STEP_OUTPUT_LENGTH));
}

/** The output as plain lines, and its last ones for a finished card. */
export function readTerminalOutput(output = '') {
  const text = toPlainLines(output);
  // The line break that ends the last line begins no further one.
  const lines = text.replace(/\n$/, '').split('\n');
  const hiddenCount = Math.max(lines.length - TERMINAL_COLLAPSED_LINES, 0);
  return { text, tail: lines.slice(hiddenCount).join('\n'), hiddenCount };
}

export function describeExit(
  exit: AcpTerminalOutputContent['exit_status'],
  t: TFunction,
): { tone: Tone; text: string } {
  if (!exit) return { tone: 'info', text: t('conversation.terminal.running') };
  if (exit.signaled) return { tone: 'warning', text: t('conversation.terminal.stopped') };
  const text = t('conversation.terminal.exited', { code: exit.exit_code ?? '?' });
  return { tone: exit.exit_code === 0 ? 'success' : 'error', text };
}
