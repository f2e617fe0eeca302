const MAX_TRACKED = 10;

/** The addresses that a view has gone to by itself, and that its owner has not handed back yet. */
export class NavigationEchoTracker {
  #recent: string[] = [];

  record(address: string): void {
    if (address) this.#recent = [...this.#recent.filter((known) => known !== address), address].slice(-MAX_TRACKED);
  }

  consumeEcho(address: string): boolean {
    const isEcho = this.#recent.includes(address);
    this.#recent = this.#recent.filter((known) => known !== address);
    return isEcho;
  }

  clear(): void {
    this.#recent = [];
  }
}

/** Whether the owner has chosen this address. Asking uses up an echo. */
export function isForeignNavigation(address: string, tracker: NavigationEchoTracker): boolean {
  return !tracker.consumeEcho(address);
}
