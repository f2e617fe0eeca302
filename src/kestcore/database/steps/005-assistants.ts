/**
 * Offers a single string to its importers and does nothing else.
 */
export const assistantsStep = ``;
