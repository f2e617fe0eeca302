import { Component, type ReactNode } from 'react';
import { LazyBoundary } from '../../base/react/lazy-view.ts';
import { FailedState } from '../../base/widgets/states.tsx';

interface RouteErrorBoundaryProps {
  /** Stands in while the children's code is fetched. */
  whileLoading?: ReactNode;
  children?: ReactNode;
}

/** Keeps a view that throws, or whose code does not arrive, from taking the window with it. */
export class RouteErrorBoundary extends Component<RouteErrorBoundaryProps, { hasFailed: boolean }> {
  override state = { hasFailed: false };

  static getDerivedStateFromError() {
    return { hasFailed: true };
  }

  override componentDidCatch(error: unknown): void {
    console.error('[Orvel Rure] Route render error:', String(error));
  }

  override render(): ReactNode {
    // Only a reload helps: the browser does not fetch a module again that failed once.
    if (this.state.hasFailed) return <FailedState onRetry={() => location.reload()} />;
    return <LazyBoundary fallback={this.props.whileLoading}>{this.props.children}</LazyBoundary>;
  }
}
