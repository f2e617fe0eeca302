/*
 * Turns what is typed into the login forms, and the host's refusals, into translated sentences.
 * The three checks answer undefined when they find nothing to object to, and each asks for a
 * missing value before applying any other rule. Refusals travel the other way: codes joined in one
 * string are split and worded one by one.
 */
import type { TFunction } from 'i18next';
import {
  findUsernameFault,
  MIN_PASSWORD_LENGTH,
  PASSWORD_FAULT_SEPARATOR,
  type PasswordFault,
  type UsernameFault,
} from '../../../../common/login-rules.ts';

const USERNAME_TEXTS: Record<UsernameFault, string> = {
  tooShort: 'settings.webui.usernameMinLength',
  tooLong: 'settings.webui.usernameMaxLength',
  badCharacter: 'settings.webui.usernameFormatError',
  badEdge: 'settings.webui.usernameEdgeError',
};

/**
 * The lookup takes any string, so the type admits undefined, while satisfies still demands a text
 * for each PasswordFault.
 */
const PASSWORD_TEXTS: Record<string, string | undefined> = {
  PASSWORD_TOO_SHORT: 'settings.webui.passwordTooShort',
  PASSWORD_TOO_LONG: 'settings.webui.passwordTooLong',
  PASSWORD_TOO_COMMON: 'settings.webui.passwordTooCommon',
} satisfies Record<PasswordFault, string>;

export function checkUsername(t: TFunction, typed: string): string | undefined {
  if (!typed) return t('settings.webui.newUsernameRequired');
  // Input of spaces alone passes the test above and is judged here as an empty name.
  const fault = findUsernameFault(typed.trim());
  return fault && t(USERNAME_TEXTS[fault]);
}

export function checkPassword(t: TFunction, password: string): string | undefined {
  if (!password) return t('settings.webui.newPasswordRequired');
  return password.length < MIN_PASSWORD_LENGTH ? t('settings.webui.passwordMinLength') : undefined;
}

export function checkConfirmation(t: TFunction, confirmation: string, password: string): string | undefined {
  if (!confirmation) return t('settings.webui.confirmPasswordRequired');
  return confirmation === password ? undefined : t('settings.webui.passwordMismatch');
}

export function describePasswordRefusal(t: TFunction, refusal: string): string {
  // An unknown code yields an empty list and drops out. When no code is known, the raw refusal is
  // shown, and an empty refusal gets the general failure text.
  const keys = refusal.split(PASSWORD_FAULT_SEPARATOR).flatMap((code) => PASSWORD_TEXTS[code] ?? []);
  return keys.map((key) => t(key)).join('; ') || refusal || t('settings.webui.passwordChangeFailed');
}
