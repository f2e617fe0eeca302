/** Takes a window off the screen and the task bar, and answers how to bring it back; undefined when it cannot. */
export type HideNatively = (processId: number, title: string) => Promise<(() => Promise<void>) | undefined>;
