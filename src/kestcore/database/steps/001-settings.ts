/**
 * Exports one string constant and runs nothing on import.
 */
export const settingsStep = ``;
