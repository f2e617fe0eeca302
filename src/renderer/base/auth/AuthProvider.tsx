import { Activity, type ReactNode, useEffect } from 'react';
import { isDesktopApp } from '../platform/platform.ts';
import { useStore } from '../react/store.ts';
import { createBrowserAuthSource } from './browser-source.ts';
import { desktopAuthSource } from './desktop-source.ts';
import { authStore, clearAuthCache, hasSessionLapsed } from './session.ts';

const { watch, ...operations } = isDesktopApp() ? desktopAuthSource : createBrowserAuthSource();

/** Finds out who is signed in, and keeps that fresh while it is mounted. */
export function AuthProvider({ children }: { children: ReactNode }) {
  useEffect(watch, []);
  return children;
}

export function useAuth() {
  return { ...useStore(authStore), ...operations, clearAuthCache };
}

/** For dialogs outside the pages. A session that lapses hides them from others, and keeps what is typed into them. */
export function HiddenByLapse({ children }: { children: ReactNode }) {
  const isHidden = useStore(authStore, hasSessionLapsed);
  return <Activity mode={isHidden ? 'hidden' : 'visible'}>{children}</Activity>;
}
