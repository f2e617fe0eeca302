/*
 * Shows the credits only where `commercial` is set and a user is signed in; a change of user id
 * mounts the popover afresh.
 */
import { useAuth } from '../../../base/auth/AuthProvider.tsx';
import { LazyBoundary, lazyView } from '../../../base/react/lazy-view.ts';

const CreditsPopover = lazyView(() => import('./CreditsPopover.tsx'), 'CreditsPopover');

export function CreditsPopoverGate() {
  const { commercial, status, user } = useAuth();
  if (!commercial || status !== 'authenticated' || !user) return null;
  return (
    <LazyBoundary isSmall>
      <CreditsPopover key={user.id} />
    </LazyBoundary>
  );
}
