/**
 * Consists of one exported string, without functions or state.
 */
export const conversationsStep = ``;
