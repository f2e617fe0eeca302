/**
 * Exports one string and has no imports of its own.
 */
export const providersStep = ``;
