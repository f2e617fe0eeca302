/** Those who hear one kind of event inside the backend. One that fails harms neither the teller nor the others. */
export function createListeners<Event>(subject: string) {
  const listeners = new Set<(event: Event) => unknown>();

  /** Returns the function that ends the listening. */
  function add(listener: (event: Event) => unknown): () => void {
    listeners.add(listener);
    return () => void listeners.delete(listener);
  }

  /** Calls every listener at once. Resolves when all have finished, and never rejects. */
  async function tell(event: Event): Promise<void> {
    await Promise.all(
      [...listeners].map(async (listener) => {
        try {
          await listener(event);
        } catch (error) {
          console.error(`[listeners] A listener for ${subject} failed:`, error);
        }
      }),
    );
  }

  return { add, tell };
}
