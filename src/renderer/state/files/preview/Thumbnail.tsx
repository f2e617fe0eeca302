import { Image } from '../../../base/kit/index.ts';
import { VIEWER_OPTIONS } from '../../../base/widgets/viewer-actions.tsx';

const SIZE_PX = 100;

/** Opens the viewer on a click. The viewer is large, and so this is loaded with the first picture. */
export function Thumbnail({ name, src, onError }: { name: string; src: string; onError(): void }) {
  return <Image src={src} alt={name} width={SIZE_PX} height={SIZE_PX} preview={VIEWER_OPTIONS} onError={onError} />;
}
