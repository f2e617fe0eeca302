import { useEffect, useState } from 'react';
import { useAuth } from '../../base/auth/AuthProvider.tsx';
import { toast } from '../../base/kit/feedback.ts';
import { i18n } from '../../base/language/i18n.ts';
import { FailedState } from '../../base/widgets/states.tsx';
import { repairCronTimeZonesOnBoot } from '../../state/schedules/time-zone.ts';
import { AppLayout } from '../layout/AppLayout.tsx';
import { AppRouter } from '../routes/AppRouter.tsx';
import { AppSider } from '../sider/AppSider.tsx';
import { followClientSettings, initializeConfig } from './client-settings.ts';

/** Holds the router back until it is known who is signed in, and the client settings have had their chance to load. */
export function AppRoutesGate() {
  const { ready, status, isServiceAway, refresh } = useAuth();
  const isSignedIn = status === 'authenticated';
  const [isOpen, setOpen] = useState(false);

  // A load that was refused before the sign-in, or that found no backend, is tried again.
  useEffect(() => {
    if (!ready) return;
    void initializeConfig().then(() => setOpen(true));
    if (isSignedIn) return followClientSettings();
  }, [ready, isSignedIn]);

  useEffect(() => {
    if (isOpen && isSignedIn) void repairCronTimeZonesOnBoot();
  }, [isOpen, isSignedIn]);

  useEffect(() => {
    if (isOpen && isServiceAway) toast.warning(i18n.t('settings.account.errors.networkError'));
  }, [isOpen, isServiceAway]);

  if (status === 'unreachable') return <FailedState title={i18n.t('common.connectionLost')} onRetry={refresh} />;
  return isOpen ? <AppRouter layout={<AppLayout sider={<AppSider />} />} /> : null;
}
