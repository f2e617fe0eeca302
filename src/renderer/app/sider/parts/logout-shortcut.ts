import { useAuth } from '../../../base/auth/AuthProvider.tsx';
import { wouldSignOutLoseWords } from '../../../base/auth/session.ts';
import { isDialogOpen } from '../../../base/keyboard/dialogs.ts';
import { isLetterKey } from '../../../base/keyboard/shortcuts.ts';
import { useKeyDown } from '../../../base/keyboard/use-key-down.ts';
import { isDesktopApp } from '../../../base/platform/platform.ts';
import { confirmSignOut } from '../../../features/settings-frame/sign-out.ts';

/** Cmd or Ctrl with Shift and L. The desktop's local user has no session to end. */
export function useLogoutShortcut(): void {
  const { status, user, logout } = useAuth();
  useKeyDown(status === 'authenticated' && (user !== null || !isDesktopApp()), (event) => {
    if (!(event.metaKey || event.ctrlKey) || !event.shiftKey || !isLetterKey(event, 'l')) return;
    event.preventDefault();
    if (isDialogOpen()) return;
    if (wouldSignOutLoseWords()) confirmSignOut(logout);
    else logout().catch((error) => console.error('Logout failed:', error));
  });
}
