/**
 * Exports a single string constant that importers read as it is.
 */
export const sessionsStep = ``;
