import { type ReactNode, useEffect } from 'react';
import { isDesktopApp } from '../platform/platform.ts';
import { useStore } from '../react/store.ts';
import { createBrowserAuthSource } from './browser-source.ts';
import { desktopAuthSource } from './desktop-source.ts';
import { authStore, clearAuthCache } from './session.ts';

const { watch, ...operations } = isDesktopApp() ? desktopAuthSource : createBrowserAuthSource();

/** Finds out who is signed in, and keeps that fresh while it is mounted. */
export function AuthProvider({ children }: { children: ReactNode }) {
  useEffect(watch, []);
  return children;
}

export function useAuth() {
  return { ...useStore(authStore), ...operations, clearAuthCache };
}
