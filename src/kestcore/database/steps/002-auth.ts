/**
 * Holds a single exported string, with no logic around it.
 */
export const authStep = ``;
