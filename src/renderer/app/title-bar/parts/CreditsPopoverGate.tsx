import { Suspense } from 'react';
import { useAuth } from '../../../base/auth/AuthProvider.tsx';
import { lazyView } from '../../../base/react/lazy-view.ts';

const CreditsPopover = lazyView(() => import('./CreditsPopover.tsx'), 'CreditsPopover');

export function CreditsPopoverGate() {
  const { commercial, status, user } = useAuth();
  if (!commercial || status !== 'authenticated' || !user) return null;
  return (
    <Suspense>
      <CreditsPopover key={user.id} />
    </Suspense>
  );
}
