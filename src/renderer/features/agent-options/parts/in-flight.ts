/** While the work for a key runs, every further call for that key gets the same promise. */
export function shareInFlight<Rest extends unknown[], Result>(work: (key: string, ...rest: Rest) => Promise<Result>) {
  const running = new Map<string, Promise<Result>>();
  return (key: string, ...rest: Rest): Promise<Result> => {
    const promise = running.get(key) ?? work(key, ...rest).finally(() => running.delete(key));
    running.set(key, promise);
    return promise;
  };
}
