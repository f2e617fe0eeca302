/** Answers a function that runs jobs one after the other. A job's failure goes to its caller alone. */
export function createSerialQueue() {
  let last: Promise<unknown> = Promise.resolve();
  return <Result>(job: () => Promise<Result>): Promise<Result> => {
    const result = last.then(job);
    last = result.catch(() => {});
    return result;
  };
}
