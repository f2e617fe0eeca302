import { Activity, type ComponentType, type ReactNode, use, useEffect, useState } from 'react';
import { useTranslation } from 'react-i18next';
import {
  HashRouter,
  type Location,
  Navigate,
  Route,
  Routes,
  UNSAFE_LocationContext,
  useLocation,
  useMatch,
} from 'react-router';
import { useAuth } from '../../base/auth/AuthProvider.tsx';
import { getWindowOwner, hasSessionLapsed } from '../../base/auth/session.ts';
import { HOME_PATH, LOGIN_PATH } from '../../base/navigation/navigation.ts';
import { isDesktopApp } from '../../base/platform/platform.ts';
import { LoadingState } from '../../base/widgets/states.tsx';
import { DeferredUpdateModal } from './DeferredUpdateModal.tsx';
import { RouteErrorBoundary } from './RouteErrorBoundary.tsx';
import { LoginPage, PAGES, REDIRECTS, type RedirectTarget } from './route-table.ts';

/** Routes live in the address's fragment, where the host reads them and a reload keeps them. */
export function AppRouter({ layout }: { layout: ReactNode }) {
  return (
    <HashRouter useTransitions={false}>
      <DocumentTitle />
      {isDesktopApp() && <DeferredUpdateModal />}
      <Pages layout={layout} />
    </HashRouter>
  );
}

function Pages({ layout }: { layout: ReactNode }) {
  const isSignedIn = useAuth().status === 'authenticated';
  const isOnLogin = useMatch(LOGIN_PATH) !== null;
  const isOpen = isSignedIn && !isOnLogin;
  const here = use(UNSAFE_LocationContext);
  // A session that lapses only hides its page, so that half-filled forms are there when the same person is back. Steps
  // through the history meanwhile lead nowhere, and must not put another page in its place.
  const [left, setLeft] = useState<typeof here>();
  const nextLeft = hasSessionLapsed() ? (left ?? here) : undefined;
  if (!isOnLogin && left !== nextLeft) setLeft(nextLeft);
  const place = left ?? (isOnLogin ? undefined : here);

  return (
    <>
      {!isOpen && <Outside returnTo={left?.location} />}
      {place && (isSignedIn || hasSessionLapsed()) && (
        <Activity key={getWindowOwner()} mode={isOpen ? 'visible' : 'hidden'}>
          <UNSAFE_LocationContext value={place}>
            <Routes>
              <Route element={layout}>
                {Object.entries(PAGES).map(([path, page]) => (
                  <Route key={path} path={path} element={<RoutePage page={page} />} />
                ))}
                {Object.entries(REDIRECTS).map(([path, to]) => (
                  <Route key={path} path={path} element={<Redirect to={to} />} />
                ))}
              </Route>
            </Routes>
          </UNSAFE_LocationContext>
        </Activity>
      )}
    </>
  );
}

/** The login, and the ways to it and from it. */
function Outside({ returnTo }: { returnTo: Location | undefined }) {
  const { status } = useAuth();
  const isOnLogin = useMatch(LOGIN_PATH) !== null;
  if (status === 'authenticated') return <Navigate replace to={returnTo ?? HOME_PATH} state={returnTo?.state} />;
  if (isOnLogin) return <RoutePage page={LoginPage} />;
  return status === 'checking' ? <LoadingState /> : <Redirect to={LOGIN_PATH} />;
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
