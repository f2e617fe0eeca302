import {
  Component,
  type ComponentType,
  createContext,
  createElement,
  lazy,
  type ReactNode,
  Suspense,
  type SuspenseProps,
  use,
} from 'react';
import { fetchCode } from './fetch-code.ts';
import { createStore, useStore } from './store.ts';

const arrivals = createStore(0);
/** Each puts a new attempt in the place of one that has failed. */
const failedViews = new Set<() => void>();

/** A view whose code is fetched when it is first shown: `lazyView(() => import('./Page.tsx'), 'Page')`. */
export function lazyView<Name extends string, Props extends object>(
  load: () => Promise<Record<Name, ComponentType<Props>>>,
  name: Name,
): ComponentType<Props> {
  const attempt = () =>
    lazy(async (): Promise<{ default: ComponentType<Props> }> => {
      const module = await fetchCode(load).catch((error) => {
        failedViews.add(() => {
          View = attempt();
        });
        throw error;
      });
      // When React has seen it too.
      setTimeout(() => arrivals.update((count) => count + 1));
      return { default: module[name] };
    });
  let View: ComponentType<Props> = attempt();
  return (props) => createElement(View, props);
}

export interface FailedViewProps {
  error: unknown;
  onRetry(): void;
  /** The view was opened on demand, as a dialog is, and goes when it fails. */
  onClose?: () => void;
  /** There is only room for a button. */
  isSmall?: boolean;
}

/** Says what failed, in the words and controls that this folder knows nothing of. */
export const FailedViewContext = createContext<ComponentType<FailedViewProps>>(() => null);

type LazyBoundaryProps = SuspenseProps & Pick<FailedViewProps, 'onClose' | 'isSmall'>;

/**
 * Stands around lazy views and shows the `fallback` until their code has come. A view that throws, or whose code does
 * not arrive, takes nothing with it but what stands in here.
 */
export function LazyBoundary({ onClose, isSmall, ...props }: LazyBoundaryProps) {
  return createElement(FailureBoundary, { onClose, isSmall }, createElement(ArrivalBoundary, props));
}

/** Left to itself, React keeps a fallback for 300 ms however soon the code is there. A change of state ends the wait. */
function ArrivalBoundary(props: SuspenseProps) {
  useStore(arrivals);
  return createElement(Suspense, props);
}

type FailureBoundaryProps = Pick<FailedViewProps, 'onClose' | 'isSmall'> & { children?: ReactNode };

class FailureBoundary extends Component<FailureBoundaryProps, { failure?: { error: unknown } }> {
  override state: { failure?: { error: unknown } } = {};

  static getDerivedStateFromError(error: unknown) {
    return { failure: { error } };
  }

  override componentDidCatch(error: unknown): void {
    console.error('[Orvel Rure] Route render error:', String(error));
  }

  readonly #retry = (): void => {
    for (const renew of failedViews) renew();
    failedViews.clear();
    this.setState({ failure: undefined });
  };

  override render(): ReactNode {
    const { failure } = this.state;
    if (!failure) return this.props.children;
    const { onClose, isSmall } = this.props;
    return createElement(Failure, { ...failure, onRetry: this.#retry, onClose, isSmall });
  }
}

function Failure(props: FailedViewProps) {
  return createElement(use(FailedViewContext), props);
}
