const underWay = new Map<string, Set<Promise<unknown>>>();

/** Notes a choice of mode, model or thought level until the agent has it. */
export function trackChoice<Result>(conversationId: string, choice: Promise<Result>): Promise<Result> {
  const choices = underWay.get(conversationId) ?? new Set();
  underWay.set(conversationId, choices.add(choice));
  const forget = () => {
    choices.delete(choice);
    if (choices.size === 0) underWay.delete(conversationId);
  };
  choice.then(forget, forget);
  return choice;
}

/**
 * Resolves when nothing that was chosen for the conversation is still on its way: a message must not run under the
 * permissions that the person has just withdrawn. Rejects when a choice fails, which the person is told by its view.
 */
export async function settleChoices(conversationId: string): Promise<void> {
  try {
    while (underWay.has(conversationId)) await Promise.all(underWay.get(conversationId) ?? []);
  } catch (cause) {
    throw new Error('What was chosen for this message could not be set', { cause });
  }
}
