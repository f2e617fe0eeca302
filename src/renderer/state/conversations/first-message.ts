/** Why the first message of a chat that is about to open was refused, as the home page learned when it sent it. */
export const firstRefusals = new Map<string, unknown>();
