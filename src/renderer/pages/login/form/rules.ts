export interface Fields {
  username: string;
  password: string;
  confirmation: string;
}

const SERVICE_FAILURES: [string, string][] = [
  ['tooManyAttempts', 'login.errors.tooManyAttempts'],
  ['networkError', 'login.errors.networkError'],
  ['serverError', 'login.errors.serverError'],
];
const SIGN_IN_FAILURES = new Map([
  ...SERVICE_FAILURES,
  ['invalidCredentials', 'login.errors.invalidCredentials'],
  ['unavailable', 'login.rezu.contactAdmin'],
]);
const REGISTRATION_FAILURES = new Map([
  ...SERVICE_FAILURES,
  ['browserRequired', 'login.rezu.registerUnavailable'],
  ['unavailable', 'login.rezu.registerUnavailable'],
]);

/** These three answer with the key of a text. */

export function describeSignInFailure(code = ''): string {
  return SIGN_IN_FAILURES.get(code) ?? 'login.errors.unknown';
}

export function describeRegistrationFailure(code = ''): string {
  return REGISTRATION_FAILURES.get(code) ?? 'login.rezu.registerFailed';
}

export function findRegistrationFault({ username, password, confirmation }: Fields): string | undefined {
  // In code points, as the account service counts.
  const [nameLength, passwordLength] = [[...username.trim()].length, [...password].length];
  if (!nameLength || !password || !confirmation) return 'login.errors.empty';
  if (nameLength > 20) return 'login.rezu.registerUsernameRule';
  if (passwordLength < 8 || passwordLength > 128) return 'login.rezu.registerPasswordRule';
  return password === confirmation ? undefined : 'login.rezu.registerMismatch';
}
