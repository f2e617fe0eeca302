/** What the settings page and the backend both ask of the login of browsers. */

export const MIN_PASSWORD_LENGTH = 8;
export type PasswordFault = 'PASSWORD_TOO_SHORT' | 'PASSWORD_TOO_LONG' | 'PASSWORD_TOO_COMMON';
/** Between the faults in the text of a refusal. */
export const PASSWORD_FAULT_SEPARATOR = '; ';

export type UsernameFault = 'tooShort' | 'tooLong' | 'badCharacter' | 'badEdge';

export function findUsernameFault(username: string): UsernameFault | undefined {
  if (username.length < 3) return 'tooShort';
  if (username.length > 32) return 'tooLong';
  if (/[^\w-]/.test(username)) return 'badCharacter';
  return /^[_-]|[_-]$/.test(username) ? 'badEdge' : undefined;
}
