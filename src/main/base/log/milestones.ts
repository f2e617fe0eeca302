/** Answers a function that logs a step with the time since this call. */
export function startMilestones(tag: string): (label: string) => void {
  const startedAt = performance.now();
  return (label) => console.info(`${tag} ${label} +${Math.round(performance.now() - startedAt)}ms`);
}
