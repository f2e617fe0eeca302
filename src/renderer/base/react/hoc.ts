import { type ComponentType, createElement, type PropsWithChildren, type ReactNode } from 'react';

type Wrapper = ComponentType<PropsWithChildren>;

/** @public Makes a function that puts a component inside `wrapper`. Both get its properties; `bound` ones win in the wrapper. */
export function HOC(wrapper: Wrapper, bound?: object) {
  return <Props extends object>(inner: ComponentType<Props>): ComponentType<Props> =>
    (props) =>
      createElement(wrapper, { ...props, ...bound }, createElement(inner, props));
}

/** Like `HOC` for several wrappers, the first outermost. */
HOC.Wrapper =
  (...entries: (Wrapper | [Wrapper, object])[]) =>
  <Props extends object>(inner: ComponentType<Props>): ComponentType<Props> =>
    entries.reduceRight((nested, entry) => (Array.isArray(entry) ? HOC(...entry) : HOC(entry))(nested), inner);

/** A component with default properties. */
HOC.Create =
  <Props extends object>(component: ComponentType<Props>, defaults: Props): ComponentType<Partial<Props>> =>
  (props) =>
    createElement(component, { ...defaults, ...props });

/** A wrapper that only runs hooks. */
HOC.Hook =
  (...hooks: (() => unknown)[]) =>
  ({ children }: PropsWithChildren): ReactNode => {
    for (const hook of hooks) hook();
    return children;
  };
