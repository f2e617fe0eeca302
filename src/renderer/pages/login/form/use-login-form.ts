/*
 * Holds the state of the sign-in form and of the registration form that shares its fields, and
 * sends off whichever is shown. Requests pass through `run`, which admits one at a time, marks the
 * form busy and merges what the work returns into the state. The work functions therefore set no
 * state themselves: they return the fields to change, with a notice where something must be said.
 * The first state comes from storage, the lapsed session and the address.
 */
import { useEffect, useRef, useState } from 'react';
import { useSearchParams } from 'react-router';
import { ipcBridge } from '../../../../common/api/ipc-bridge.ts';
import { useAuth } from '../../../base/auth/AuthProvider.tsx';
import { hasSessionLapsed } from '../../../base/auth/session.ts';
import { REFUSED_LINK_PARAMETER } from '../../../base/navigation/navigation.ts';
import { readStored, removeStored, writeStored } from '../../../base/platform/local-storage.ts';
import { isDesktopApp } from '../../../base/platform/platform.ts';
import { describeRegistrationFailure, describeSignInFailure, type Fields, findRegistrationFault } from './rules.ts';

const REMEMBERED_ACCOUNT_KEY = 'orvel.rezu.rememberedAccount';
/** Earlier versions kept the password itself. */
const REMEMBERED_PASSWORD_KEY = 'rememberedPassword';
const NO_PASSWORDS = { password: '', confirmation: '' };

interface FormState extends Fields {
  isRegistering: boolean;
  remember: boolean;
  isBusy: boolean;
  /** The one information is the offer of the secure sign-in. */
  notice?: { type: 'success' | 'info' | 'error'; textKey: string };
}

export type LoginForm = ReturnType<typeof useLoginForm>;

export function useLoginForm() {
  const { login, refresh } = useAuth();
  const [query] = useSearchParams();
  // Runs for the first state only, so a later change of the query brings no new notice. The order
  // of the spreads decides: with both a lapsed session and a refused link, the link's notice wins.
  const [state, setState] = useState<FormState>(() => {
    const username = readStored(REMEMBERED_ACCOUNT_KEY) ?? '';
    const lapse = hasSessionLapsed() && failure('conversation.managedError.session.title');
    const refusal = query.get(REFUSED_LINK_PARAMETER);
    return {
      username,
      ...NO_PASSWORDS,
      isRegistering: false,
      remember: username !== '',
      isBusy: false,
      ...lapse,
      ...(refusal && failure(refusal === 'spent' ? 'login.errors.codeSpent' : 'login.errors.unknown')),
    };
  });
  // A second Enter comes before the form is drawn as busy.
  const isInFlight = useRef(false);
  useEffect(() => removeStored(REMEMBERED_PASSWORD_KEY), []);

  // Merges into the newest state, not that of this render, so what is typed during a request stays
  // unless the outcome names that field.
  const change = (changes: Partial<FormState>) => setState((current) => ({ ...current, ...changes }));
  const username = state.username.trim();
  const { password, remember } = state;

  async function run(work: () => Promise<Partial<FormState>>): Promise<void> {
    if (isInFlight.current) return;
    isInFlight.current = true;
    change({ isBusy: true, notice: undefined });
    // A rejected call becomes a notice here, so the two lines below still run and release the
    // form.
    const outcome = await work().catch(() => failure('login.errors.networkError'));
    isInFlight.current = false;
    change({ ...outcome, isBusy: false });
  }

  async function submitLogin(): Promise<Partial<FormState>> {
    if (!username || !password) return failure('login.errors.empty');
    const { success, code } = await login({ username, password, remember });
    // Must come before the test of `success`, which would turn this hint into an error.
    if (code === 'browserRequired') {
      return { ...NO_PASSWORDS, notice: { type: 'info', textKey: 'login.rezu.secureLoginHint' } };
    }
    // What is typed next would else be appended to the wrong password.
    if (code === 'invalidCredentials') return { ...NO_PASSWORDS, ...failure(describeSignInFailure(code)) };
    // Other failures leave the password in place, so the same entry can be sent again.
    if (!success) return failure(describeSignInFailure(code));
    // Reached after a successful sign-in, so a mistyped name is not remembered.
    if (remember) writeStored(REMEMBERED_ACCOUNT_KEY, username);
    else removeStored(REMEMBERED_ACCOUNT_KEY);
    return NO_PASSWORDS;
  }

  async function submitRegistration(): Promise<Partial<FormState>> {
    // Outside the desktop app the fields are not even checked, and the bridge is not called.
    const fault = isDesktopApp() ? findRegistrationFault(state) : 'login.rezu.contactAdmin';
    if (fault) return failure(fault);
    const { success, code } = await ipcBridge.rezuAccount.register.invoke({ username, password });
    if (!success) return failure(describeRegistrationFailure(code));
    const notice = { type: 'success', textKey: 'login.rezu.registerSuccess' } as const;
    // Goes back to signing in with the trimmed name filled in; the password has to be typed again.
    return { ...NO_PASSWORDS, username, isRegistering: false, notice };
  }

  async function openAccountWindow(page: string): Promise<Partial<FormState>> {
    if (!isDesktopApp()) return failure('login.rezu.contactAdmin');
    const { success, user, code } = await ipcBridge.rezuAccount.open.invoke({ page });
    if (success && user) await refresh();
    // Without a code nothing is merged but the end of being busy.
    return code ? failure('login.errors.networkError') : {};
  }

  return {
    ...state,
    setFields: (fields: Partial<Fields>) => change(fields),
    // Switching off forgets the stored name at once; switching on stores nothing until a sign-in
    // succeeds.
    setRemember(isOn: boolean): void {
      if (!isOn) removeStored(REMEMBERED_ACCOUNT_KEY);
      change({ remember: isOn });
    },
    switchMode: () => change({ ...NO_PASSWORDS, isRegistering: !state.isRegistering, notice: undefined }),
    submit: () => run(state.isRegistering ? submitRegistration : submitLogin),
    open: (page: 'reset' | 'login' | 'terms' | 'privacy') => run(() => openAccountWindow(page)),
    reportFailure: () => change(failure('login.errors.unknown')),
  };
}

/**
 * Holds the notice alone, so that spreading it leaves the other fields as they are.
 */
function failure(textKey: string): Partial<FormState> {
  return { notice: { type: 'error', textKey } };
}
