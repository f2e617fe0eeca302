/** The person is leafing through earlier prompts. */
export interface Recall {
  /** Newest first. */
  prompts: readonly string[];
  index: number;
  /** What the composer held before. */
  savedText: string;
}

interface Situation {
  recall?: Recall;
  text: string;
  caret: number;
  listPrompts(): readonly string[];
}

/** What a key does to the recall and the text; nothing when it keeps its usual meaning. */
export function stepPromptHistory(
  key: string,
  { recall, text, caret, listPrompts }: Situation,
): { recall?: Recall; text: string } | undefined {
  if (!recall) {
    if (key !== 'ArrowUp' || text.slice(0, caret).includes('\n')) return undefined;
    const prompts = listPrompts();
    return prompts.length > 0 ? show({ prompts, index: 0, savedText: text }) : undefined;
  }
  if (key === 'ArrowUp') return show({ ...recall, index: Math.min(recall.index + 1, recall.prompts.length - 1) });
  if (key === 'ArrowDown') return show({ ...recall, index: recall.index - 1 });
  return key === 'Escape' ? { text: recall.savedText } : undefined;
}

function show(recall: Recall) {
  const text = recall.prompts[recall.index];
  return text === undefined ? { text: recall.savedText } : { recall, text };
}
