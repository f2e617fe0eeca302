import type { ReactNode } from 'react';
import { useLocation } from 'react-router';
import { LazyBoundary } from '../../base/react/lazy-view.ts';
import { LoadingState } from '../../base/widgets/states.tsx';

/** A failure belongs to one path: going anywhere else recovers. */
export function RouteErrorBoundary({ children }: { children: ReactNode }) {
  return (
    <LazyBoundary key={useLocation().pathname} fallback={<LoadingState />}>
      {children}
    </LazyBoundary>
  );
}
