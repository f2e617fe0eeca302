import type { ModelMessage } from 'ai';
import { ModelError } from '../model/failure.ts';
import type { Entry, Journal } from './journal.ts';

/**
 * Asks with the history, and with less and less of its beginning while the provider finds it too long. Providers do
 * not tell beforehand. A turn that is too long by itself fails and is left out, or every later one would fail too.
 */
export async function askWithinContext<Answer>(
  journal: Journal,
  ask: (messages: ModelMessage[]) => Promise<Answer>,
  onShortened: () => Promise<void>,
): Promise<Answer> {
  const all = keptTurns(journal.entries);
  const leaveOut = (turns: KeptTurn[]) => journal.append({ type: 'left-out', turns: turns.map(({ index }) => index) });

  for (let count = all.length; ; count = Math.ceil(count / 2)) {
    const turns = all.slice(-count);
    try {
      const answer = await ask(turns.flatMap(({ messages }) => messages));
      if (count < all.length) {
        leaveOut(all.slice(0, -count));
        await onShortened();
      }
      return answer;
    } catch (error) {
      if (!(error instanceof ModelError && error.failure.code === 'USER_LLM_PROVIDER_CONTEXT_TOO_LARGE')) throw error;
      if (count > 1) continue;
      leaveOut(turns);
      throw error;
    }
  }
}

interface KeptTurn {
  index: number;
  messages: ModelMessage[];
}

function keptTurns(entries: readonly Entry[]): KeptTurn[] {
  const turns: KeptTurn[] = [];
  for (const entry of entries) {
    if (entry.type === 'turn') turns.push({ index: turns.length, messages: [] });
    if (entry.type === 'message') turns.at(-1)?.messages.push(entry.message);
  }
  const leftOut = new Set(entries.flatMap((entry) => (entry.type === 'left-out' ? entry.turns : [])));
  return turns.filter(({ index }) => !leftOut.has(index));
}
