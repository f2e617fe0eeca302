import type { CSSProperties, ReactNode } from 'react';
import { useCurrentColorSvg } from './current-color-svg.ts';

interface CurrentColorImageProps {
  src: string | undefined;
  alt?: string;
  /** Must give the image its size, unless `style` does. */
  className?: string;
  style?: CSSProperties;
  title?: string;
  fallback?: ReactNode;
}

/** An image that takes the text colour when it is an SVG drawn with currentColor, which a plain image cannot. */
export function CurrentColorImage({ src, alt = '', className, style, title, fallback }: CurrentColorImageProps) {
  const followsText = useCurrentColorSvg(src);
  if (!src) return fallback;
  if (followsText === false) return <img src={src} alt={alt} title={title} className={className} style={style} />;

  const paint: CSSProperties = followsText
    ? { backgroundColor: 'currentColor', mask: `url("${CSS.escape(src)}") center / contain no-repeat alpha` }
    : { visibility: 'hidden' };
  return (
    <span
      {...(alt ? { role: 'img', 'aria-label': alt } : { 'aria-hidden': true })}
      title={title}
      className={className}
      style={{ display: 'inline-block', ...paint, ...style }}
    />
  );
}
