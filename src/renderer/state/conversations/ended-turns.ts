// Far more than can end while one answer is on its way.
const MAX_TURNS = 1000;

export type EndedTurns = ReturnType<typeof createEndedTurns>;

/** A turn that has ended never runs again, whatever an answer says that was asked for before. */
export function createEndedTurns() {
  const ids = new Set<string>();
  return {
    has: (turnId: string | null | undefined): boolean => Boolean(turnId) && ids.has(turnId ?? ''),
    add(turnId: string | null | undefined): void {
      if (!turnId) return;
      ids.add(turnId);
      const [oldest] = ids;
      if (ids.size > MAX_TURNS && oldest) ids.delete(oldest);
    },
  };
}
