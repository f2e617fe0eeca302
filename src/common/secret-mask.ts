/** What stands for a secret in all that a window is told. */
export const SECRET_MASK = '••••••••';
