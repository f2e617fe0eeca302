import { type ComponentType, Fragment, type ReactNode, useEffect } from 'react';
import { useTranslation } from 'react-i18next';
import { HashRouter, Navigate, Route, Routes, useLocation } from 'react-router';
import { useAuth } from '../../base/auth/AuthProvider.tsx';
import { hasSessionLapsed } from '../../base/auth/session.ts';
import { HOME_PATH, LOGIN_PATH } from '../../base/navigation/navigation.ts';
import { isDesktopApp } from '../../base/platform/platform.ts';
import { LoadingState } from '../../base/widgets/states.tsx';
import { DeferredUpdateModal } from './DeferredUpdateModal.tsx';
import { RouteErrorBoundary } from './RouteErrorBoundary.tsx';
import { LoginPage, PAGES, REDIRECTS, type RedirectTarget } from './route-table.ts';

/**
 * Routes live in the address's fragment, where the host reads them and a reload keeps them. Pages are shown at once: as
 * React's transitions they would wait until nobody types, and the former page would go on taking the keys.
 */
export function AppRouter({ layout }: { layout: ReactNode }) {
  return (
    <HashRouter useTransitions={false}>
      <DocumentTitle />
      {isDesktopApp() && <DeferredUpdateModal />}
      <Routes>
        <Route path={LOGIN_PATH} element={<Login />} />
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

function Login() {
  const { state } = useLocation();
  const isSignedIn = useAuth().status === 'authenticated';
  return isSignedIn ? <Navigate replace to={state?.left ?? HOME_PATH} /> : <RoutePage page={LoginPage} />;
}

function AuthGuard({ children }: { children: ReactNode }) {
  const { status, user } = useAuth();
  const left = useLocation();
  if (status === 'checking') return <LoadingState />;
  // Whose session has only lapsed comes back to the same page.
  if (status !== 'authenticated') return <Navigate replace to={LOGIN_PATH} state={hasSessionLapsed() && { left }} />;
  return <Fragment key={user?.id}>{children}</Fragment>;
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
