import { useAuth } from '../../../base/auth/AuthProvider.tsx';
import { useKeyDown } from '../../../base/keyboard/use-key-down.ts';
import { isDesktopApp } from '../../../base/platform/platform.ts';

/** Cmd or Ctrl with Shift and L. The desktop's local user has no session to end. */
export function useLogoutShortcut(): void {
  const { status, user, logout } = useAuth();
  useKeyDown(status === 'authenticated' && (user !== null || !isDesktopApp()), (event) => {
    if (!(event.metaKey || event.ctrlKey) || !event.shiftKey || event.key.toLowerCase() !== 'l') return;
    event.preventDefault();
    logout().catch((error) => console.error('Logout failed:', error));
  });
}
