import { type ComponentType, type ReactNode, useEffect } from 'react';
import { useTranslation } from 'react-i18next';
import { HashRouter, Navigate, Route, Routes, useLocation } from 'react-router';
import { useAuth } from '../../base/auth/AuthProvider.tsx';
import { HOME_PATH, LOGIN_PATH } from '../../base/navigation/navigation.ts';
import { isDesktopApp } from '../../base/platform/platform.ts';
import { LoadingState } from '../../base/widgets/states.tsx';
import { useCrossSessionLoopGuard } from '../notifications/use-loop-guard.tsx';
import { DeferredUpdateModal } from './DeferredUpdateModal.tsx';
import { RouteErrorBoundary } from './RouteErrorBoundary.tsx';
import { LoginPage, PAGES, REDIRECTS, type RedirectTarget } from './route-table.ts';

/** Routes live in the address's fragment, where the host reads them and a reload keeps them. */
export function AppRouter({ layout }: { layout: ReactNode }) {
  const isSignedIn = useAuth().status === 'authenticated';
  return (
    <HashRouter>
      <DocumentTitle />
      {isDesktopApp() && <DeferredUpdateModal />}
      <Routes>
        <Route path={LOGIN_PATH} element={isSignedIn ? <Redirect to={HOME_PATH} /> : <RoutePage page={LoginPage} />} />
        <Route element={<AuthGuard>{layout}</AuthGuard>}>
          {Object.entries(PAGES).map(([path, page]) => (
            <Route key={path} path={path} element={<RoutePage page={page} />} />
          ))}
          {Object.entries(REDIRECTS).map(([path, to]) => (
            <Route key={path} path={path} element={<Redirect to={to} />} />
          ))}
        </Route>
      </Routes>
    </HashRouter>
  );
}

function AuthGuard({ children }: { children: ReactNode }) {
  const { status, user } = useAuth();
  useCrossSessionLoopGuard(user ? String(user.id) : undefined);
  if (status === 'checking') return <LoadingState />;
  return status === 'authenticated' ? children : <Redirect to={LOGIN_PATH} />;
}

function RoutePage({ page: Page }: { page: ComponentType }) {
  return (
    <RouteErrorBoundary>
      <Page />
    </RouteErrorBoundary>
  );
}

function Redirect({ to }: { to: RedirectTarget }) {
  const { search, key } = useLocation();
  return <Navigate key={key} replace to={typeof to === 'string' ? to : to(new URLSearchParams(search))} />;
}

function DocumentTitle() {
  const { t } = useTranslation();
  const title = t(useLocation().pathname.startsWith(LOGIN_PATH) ? 'login.pageTitle' : 'login.brand');
  useEffect(() => {
    document.title = title;
  }, [title]);
  return null;
}
