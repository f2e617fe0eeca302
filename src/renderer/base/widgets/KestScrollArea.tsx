import type { ComponentProps } from 'react';

interface KestScrollAreaProps extends ComponentProps<'div'> {
  direction?: 'y' | 'x' | 'both';
  disableOverflow?: boolean;
}

const OVERFLOW = { y: 'hidden auto', x: 'auto hidden', both: 'auto' };

export function KestScrollArea({ direction = 'y', disableOverflow = false, style, ...props }: KestScrollAreaProps) {
  const overflow = disableOverflow ? undefined : OVERFLOW[direction];
  return <div data-scroll-area="" style={{ overflow, ...style }} {...props} />;
}
