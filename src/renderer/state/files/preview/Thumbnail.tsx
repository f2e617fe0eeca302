import { Image } from '../../../base/kit/index.ts';

const SIZE_PX = 100;

/** Opens the viewer on a click. The viewer is large, and so this is loaded with the first picture. */
export function Thumbnail({ name, src, onError }: { name: string; src: string; onError(): void }) {
  return <Image src={src} alt={name} width={SIZE_PX} height={SIZE_PX} onError={onError} />;
}
