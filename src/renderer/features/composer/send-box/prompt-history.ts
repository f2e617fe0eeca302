/** The person is leafing through earlier prompts. */
export interface Recall<Prompt> {
  /** Newest first. */
  prompts: readonly Prompt[];
  index: number;
  /** What the composer held before. */
  saved: Prompt;
}

/** What the composer holds after a key, and whether that is an earlier prompt; nothing when the key means something else. */
export function stepPromptHistory<Prompt>(
  key: string,
  recall: Recall<Prompt>,
): { recall?: Recall<Prompt>; shown: Prompt } | undefined {
  const { prompts, index, saved } = recall;
  if (key === 'ArrowUp') return show({ ...recall, index: Math.min(index + 1, prompts.length - 1) });
  if (key === 'ArrowDown') return show({ ...recall, index: index - 1 });
  return key === 'Escape' ? { shown: saved } : undefined;
}

function show<Prompt>(recall: Recall<Prompt>) {
  const shown = recall.prompts[recall.index];
  return shown === undefined ? { shown: recall.saved } : { recall, shown };
}
