/** Of the home page, which sent the first message of a chat that is about to open and tells why it was refused. */
export const firstRefusals = new Map<string, unknown>();
