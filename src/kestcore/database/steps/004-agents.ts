/**
 * Provides one string constant; importing it has no side effects.
 */
export const agentsStep = ``;
