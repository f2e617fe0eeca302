/**
 * Holds one string for import and executes no statement besides.
 */
export const toolsStep = ``;
