import type { Rows } from '../../../state/messages/rows.ts';

/** How often the agent has tried to reconnect, while that is the last thing heard of it. */
export function findRetryAttempts(rows: Rows): string | undefined {
  for (let index = rows.length - 1; index >= 0; index -= 1) {
    const row = rows[index];
    if (row?.position === 'right' || (row?.type === 'text' && row.position === 'left')) break;
    if (row?.type !== 'tips' || row.hidden) continue;
    const { code, params, type, error } = row.content;
    if (code === 'CODEX_RETRYING') return String(params?.attempts ?? 1);
    if (type === 'error' && error?.retryable) break;
  }
  return undefined;
}
